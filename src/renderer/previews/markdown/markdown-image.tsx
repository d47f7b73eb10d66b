import { type CSSProperties, useState } from 'react';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { useDisplayablePicture } from '../pictures/use-displayable-picture.ts';
import { imageSrcFromPreview } from '../preview-bytes.ts';
import { useDerivedState } from '../use-derived-state.ts';
import { type PreviewContent, usePreviewRead } from '../use-preview-read.ts';
import { resolveMarkdownLinkPath } from './link-path.ts';
import styles from './markdown-preview.module.css';

interface MarkdownImageProps {
  src: string;
  alt: string;
  title?: string;
  style?: CSSProperties;
  workspaceId?: string;
  conversationId?: string;
  /** The path of the Markdown file. */
  basePath: string;
  /** With a new value, a picture that couldn't be read is read again. */
  attempt?: number;
  /** With a new value, the picture is read again in any case. */
  reloadToken?: number;
}

function isDirectMarkdownImageSrc(src: string): boolean {
  return /^(?:https?|data|blob):/i.test(src.trim());
}

function decodeImage({ kind, content, mime }: PreviewContent) {
  return kind === 'image' && content ? { kind, url: imageSrcFromPreview(content, mime) } : undefined;
}

/** An image from the web, or a local one that is read through the core. */
export function MarkdownImage(props: MarkdownImageProps) {
  const { src, alt, title, style, workspaceId, conversationId, basePath, attempt, reloadToken } = props;
  const isDirect = isDirectMarkdownImageSrc(src);
  const target = isDirect ? undefined : resolveMarkdownLinkPath(src, basePath);
  const [lastAttempt, setLastAttempt] = useState(attempt);
  const path = target?.absolute ?? target?.relative;
  const source = { path, workspaceId, conversationId, reloadToken: reloadToken ?? lastAttempt };
  const read = usePreviewRead(source, decodeImage);
  if (read.status === 'unsupported' && lastAttempt !== attempt) setLastAttempt(attempt);
  const url = useDisplayablePicture(read.status === 'ready' ? read.preview.url : isDirect ? src : '');
  const [isBroken, setBroken] = useDerivedState<boolean>(url);

  if (read.status === 'loading' || url === undefined)
    return <span className={styles.pending} role="img" aria-label={alt || '图片加载中'} />;
  if (!url || isBroken) {
    const name = src.startsWith('data:') ? '' : fileNameFromPath(path ?? src);
    return (
      <span className={styles.missing} title={src}>
        🖼 {alt.trim() || name || '图片'}（无法预览）
      </span>
    );
  }
  return (
    <img
      className={styles.image}
      src={url}
      alt={alt}
      title={title}
      style={style}
      referrerPolicy="no-referrer"
      onError={() => setBroken(true)}
    />
  );
}
