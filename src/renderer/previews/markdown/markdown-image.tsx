import { type CSSProperties, useState } from 'react';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { SerialQueue } from '#shared/lib/async';
import { useDisplayablePicture } from '../pictures/use-displayable-picture.ts';
import { imageSrcFromPreview } from '../preview-bytes.ts';
import { useDerivedState } from '../use-derived-state.ts';
import { useIsNearView } from '../use-is-near-view.ts';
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
  /** With a new value, the picture is read again. */
  version: number;
}

/** Reading all photos of a report at once would fill the memory of the core, and the first ones would come last. */
const reads = new SerialQueue();

function isDirectMarkdownImageSrc(src: string): boolean {
  return /^(?:https?|data|blob):/i.test(src.trim());
}

function decodeImage({ kind, content, mime }: PreviewContent) {
  return kind === 'image' && content ? { kind, url: imageSrcFromPreview(content, mime) } : undefined;
}

/** An image from the web, or a local one, which is read through the core when it comes near the view. */
export function MarkdownImage(props: MarkdownImageProps) {
  const { src, alt, title, style, workspaceId, conversationId, basePath, version } = props;
  const isDirect = isDirectMarkdownImageSrc(src);
  const target = isDirect ? undefined : resolveMarkdownLinkPath(src, basePath);
  const path = target?.absolute ?? target?.relative;
  const [isNear, ref] = useIsNearView();
  const [shownVersion, setShownVersion] = useState<number>();
  const reloadToken = isNear ? version : shownVersion;
  const source = { path: reloadToken === undefined ? undefined : path, workspaceId, conversationId, reloadToken };
  const read = usePreviewRead(source, decodeImage, reads);
  const isRead = read.status === 'ready' || read.status === 'unsupported';
  if (isRead && shownVersion !== reloadToken) setShownVersion(reloadToken);
  const url = useDisplayablePicture(read.status === 'ready' ? read.preview.url : isDirect ? src : '')?.url;
  const [isBroken, setBroken] = useDerivedState<boolean>(url);

  if ((path && !isRead) || url === undefined)
    return <span ref={ref} className={styles.pending} role="img" aria-label={alt || '图片加载中'} />;
  if (!url || isBroken) {
    const name = src.startsWith('data:') ? '' : fileNameFromPath(path ?? src);
    return (
      <span ref={ref} className={styles.missing} title={src}>
        🖼 {alt.trim() || name || '图片'}（无法预览）
      </span>
    );
  }
  return (
    <img
      ref={ref}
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
