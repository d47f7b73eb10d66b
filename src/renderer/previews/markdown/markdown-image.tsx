import { type CSSProperties, useState } from 'react';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { useDisplayablePicture } from '../pictures/use-displayable-picture.ts';
import { imageSrcFromPreview } from '../preview-bytes.ts';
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
}

function isDirectMarkdownImageSrc(src: string): boolean {
  return /^(?:https?|data|blob):/i.test(src.trim());
}

function decodeImage({ kind, content, mime }: PreviewContent) {
  return kind === 'image' && content ? { kind, url: imageSrcFromPreview(content, mime) } : undefined;
}

/** An image from the web, or a local one that is read through the core. */
export function MarkdownImage(props: MarkdownImageProps) {
  const { src, alt, title, style, workspaceId, conversationId, basePath, attempt } = props;
  const isDirect = isDirectMarkdownImageSrc(src);
  const target = isDirect ? undefined : resolveMarkdownLinkPath(src, basePath);
  const [reloadToken, setReloadToken] = useState(attempt);
  const path = target?.absolute ?? target?.relative;
  const read = usePreviewRead({ path, workspaceId, conversationId, reloadToken }, decodeImage);
  if (read.status === 'unsupported' && reloadToken !== attempt) setReloadToken(attempt);
  const [brokenUrl, setBrokenUrl] = useState<string>();
  const url = useDisplayablePicture(read.status === 'ready' ? read.preview.url : isDirect ? src : '');

  if (read.status === 'loading' || url === undefined)
    return <span className={styles.pending} role="img" aria-label={alt || '图片加载中'} />;
  if (!url || url === brokenUrl) {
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
      onError={() => setBrokenUrl(url)}
    />
  );
}
