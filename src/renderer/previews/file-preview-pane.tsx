import { useEffect, useEffectEvent } from 'react';
import { fileTypeOf, previewKind } from '#shared/files/preview-kinds';
import { fileExtension, fileNameFromPath } from '#shared/files/preview-paths';
import { CodeViewer } from '../markdown/code-viewer.tsx';
import { ImagePreviewPane } from './image/image-preview-pane.tsx';
import { MarkdownPreview } from './markdown/markdown-preview.tsx';
import type { OpenPath } from './markdown/open-link.ts';
import { MediaPlayer } from './media-player.tsx';
import { type OfficeCallbacks, OfficePreview } from './office-preview.tsx';
import { openOutside } from './open-outside.ts';
import { useDisplayablePicture } from './pictures/use-displayable-picture.ts';
import { decodeBase64, imageSrcFromPreview } from './preview-bytes.ts';
import { PreviewMessage, ShownFileContext } from './preview-message.tsx';
import { PreviewPlaceholder } from './preview-placeholder.tsx';
import { UnreadableFile } from './unreadable-file.tsx';
import { UnsavedElsewhere } from './unsaved-elsewhere.tsx';
import { useDerivedState } from './use-derived-state.ts';
import { type PreviewContent, type PreviewSource, usePreviewRead } from './use-preview-read.ts';
import { PdfPreview, ViewerBoundary } from './viewers.tsx';
import styles from './viewer.module.css';

type Preview =
  | { kind: 'pdf' | 'office'; bytes: ArrayBuffer }
  | { kind: 'media' | 'image'; url: string; isEmpty: boolean }
  | { kind: 'text'; text: string; encoding?: string };

export type RenderedKind = Preview['kind'];

interface FilePreviewPaneProps extends PreviewSource, OfficeCallbacks {
  /** Whether the tab is in front. */
  active?: boolean;
  /** Opens the absolute paths that a Markdown file links to, in place of the dock. */
  openPath?: OpenPath;
  /** Called when the file has been read. A Word document that was converted is reported as "pdf". */
  onResolvedKind?(kind: RenderedKind): void;
}

/** Shows one file in the viewer for its kind. */
export function FilePreviewPane(props: FilePreviewPaneProps) {
  const { path, onResolvedKind } = props;
  const isRefused = !!path && !canPreviewInFilePane(path);
  const read = usePreviewRead(isRefused ? {} : props, decodePreview);
  const kind = read.status === 'ready' ? read.preview.kind : undefined;

  const report = useEffectEvent((resolved: RenderedKind) => onResolvedKind?.(resolved));
  useEffect(() => {
    if (kind) report(kind);
  }, [kind]);

  return (
    <div
      className={styles.viewer}
      data-testid="file-preview"
      data-kind={kind}
      data-status={isRefused ? 'unsupported' : read.status}
    >
      {!path && <PreviewPlaceholder title="没有打开的文件" hint="选择一个文件即可在这里预览" />}
      {isRefused && <UnreadableFile source={props} error="暂不支持预览这种格式" />}
      {read.status === 'loading' && <PreviewMessage>加载中…</PreviewMessage>}
      {read.status === 'unsupported' && <UnreadableFile source={props} error={read.error} isGone={read.isGone} />}
      {read.status === 'ready' && (
        <ShownFileContext value={props}>
          <ViewerBoundary content={read.preview}>
            {path && <UnsavedElsewhere path={path} />}
            <Viewer {...props} preview={read.preview} />
          </ViewerBoundary>
        </ShownFileContext>
      )}
    </div>
  );
}

/** A local web page is shown as its source text. */
function canPreviewInFilePane(path: string): boolean {
  return previewKind(path) !== 'unsupported' && !/^https?:\/\//i.test(path.trim());
}

function decodePreview({ kind, content, mime, doubtfulEncoding }: PreviewContent, path: string): Preview {
  const named = previewKind(path);
  if (kind === 'pdf' || named === 'pdf') return { kind: 'pdf', bytes: decodeBase64(content) };
  if (kind === 'binary' || named === 'office') return { kind: 'office', bytes: decodeBase64(content) };
  const shown = (['media', 'image'] as const).find((one) => kind === one || named === one);
  return shown
    ? { kind: shown, url: imageSrcFromPreview(content, mime), isEmpty: !content }
    : { kind: 'text', text: content, encoding: doubtfulEncoding };
}

function Viewer({ preview, ...props }: FilePreviewPaneProps & { preview: Preview }) {
  const { path = '', active = true, onWorkbookApi, onPptxShapeApi } = props;
  const [hasFailed, setFailed] = useDerivedState<boolean>(preview);
  const fail = () => setFailed(true);
  const { viewer } = fileTypeOf(path);

  if ('isEmpty' in preview && preview.isEmpty) return <UnreadableFile source={props} error="文件内容为空" />;
  if (hasFailed) return <UnreadableFile source={props} error="文件已损坏，或其编码格式暂不支持" />;
  switch (preview.kind) {
    case 'pdf':
      return <PdfPreview data={preview.bytes} />;
    case 'office':
      return (
        <OfficePreview
          buffer={preview.bytes}
          extension={fileExtension(path)}
          onWorkbookApi={onWorkbookApi}
          onPptxShapeApi={onPptxShapeApi}
        />
      );
    case 'media':
      return (
        <MediaPlayer
          src={preview.url}
          isVideo={viewer !== 'audio'}
          active={active}
          onOpenOutside={() => void openOutside(props)}
          onError={fail}
        />
      );
    case 'image':
      return <ImageViewer url={preview.url} alt={fileNameFromPath(path)} onError={fail} />;
    case 'text':
      if (!preview.text) return <PreviewMessage>文件内容为空</PreviewMessage>;
      if (viewer === 'markdown') return <MarkdownPreview {...props} path={path} text={preview.text} />;
      return (
        <>
          {preview.encoding && (
            <p className={styles.encoding} role="note">
              按 {preview.encoding} 编码显示，文字可能不对
            </p>
          )}
          <CodeViewer code={preview.text} path={path} />
        </>
      );
  }
}

function ImageViewer({ url, ...props }: { url: string; alt: string; onError(): void }) {
  const picture = useDisplayablePicture(url);
  return picture ? (
    <ImagePreviewPane src={picture.url} size={picture.size} {...props} />
  ) : (
    <PreviewMessage>加载中…</PreviewMessage>
  );
}
