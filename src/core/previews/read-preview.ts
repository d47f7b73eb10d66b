/*
 * Turns a workspace file into a preview result whose shape depends on the kind guessed from its
 * path. Inside the scope check, the size limit for that kind is applied before the bytes are read.
 * Text is then decoded, images go through a check of their real content, and other kinds are
 * returned as base64.
 */
import { readFile } from 'node:fs/promises';
import type { Log } from '#core/base';
import type { FilePreviewResult } from '#shared/files/files';
import {
  fileTypeOf,
  MAX_BINARY_PREVIEW_BYTES,
  MAX_IMAGE_PREVIEW_BYTES,
  MAX_MEDIA_PREVIEW_BYTES,
  MAX_TEXT_PREVIEW_BYTES,
  type PreviewKind,
  previewKindOf,
} from '#shared/files/preview-kinds';
import { fileExtension } from '#shared/files/preview-paths';
import { isSvgTooComplex } from '#shared/files/svg-complexity';
import { toBase64 } from './base64.ts';
import { type FileScope, readInScope, refuseUnreadable } from './file-scope.ts';
import { type ImageFormat, sanitizeSvgXml, sniffImageFormat } from './images.ts';
import { decodeTextPreview } from './text.ts';

const LIMITS: Record<PreviewKind, number> = {
  text: MAX_TEXT_PREVIEW_BYTES,
  image: MAX_IMAGE_PREVIEW_BYTES,
  media: MAX_MEDIA_PREVIEW_BYTES,
  pdf: MAX_BINARY_PREVIEW_BYTES,
  binary: MAX_BINARY_PREVIEW_BYTES,
};

/** Reads a file for preview. Office documents go through `OfficeReader`, which may convert them. */
export async function readWorkspacePreview(
  scope: FileScope,
  filePath: string,
  log: Pick<Log, 'warn'>,
): Promise<FilePreviewResult> {
  const kind = previewKindOf(filePath);
  const { mime } = fileTypeOf(filePath);
  return readInScope(scope, filePath, async (path): Promise<FilePreviewResult> => {
    // The limit check comes before `readFile`, so a refused file is not loaded into memory. The
    // refusal is itself the preview result.
    const refusal = await refuseUnreadable(path, LIMITS[kind]);
    if (refusal) return refusal;
    const bytes = await readFile(path);
    if (kind === 'text') {
      const text = decodeTextPreview(bytes);
      return text ? { ok: true, kind, ...text } : { ok: false, error: '二进制文件' };
    }
    if (kind !== 'image') return { ok: true, kind, content: await toBase64(bytes), mime };
    const actual = sniffImageFormat(bytes);
    const image = await imagePreview(bytes, actual, mime);
    // A mismatch is logged but still shown: a JPEG named `.png` is returned with the detected
    // type, not the one its extension implies.
    if (image.ok && image.mime !== mime) {
      log.warn(
        `[preview] image extension mismatch: ${filePath} ext=${fileExtension(filePath)} actual=${actual.format}`,
      );
    }
    return image;
  });
}

/** The format is detected from the content, not the extension. */
async function imagePreview(
  bytes: Buffer,
  { format, mime }: ImageFormat,
  expected: string | undefined,
): Promise<FilePreviewResult> {
  // Only a file with an SVG extension may yield SVG, and its markup is sanitized before the
  // complexity test and the encoding. SVG found under another image extension is refused in the
  // switch below.
  if (expected === 'image/svg+xml') {
    if (format !== 'svg') return { ok: false, error: '文件内容不是有效的 SVG' };
    const svg = sanitizeSvgXml(bytes.toString('utf8'));
    if (isSvgTooComplex(svg)) return { ok: false, error: '图形过于复杂，无法预览' };
    return { ok: true, kind: 'image', content: Buffer.from(svg).toString('base64'), mime };
  }
  // An empty image succeeds with empty content and the expected type, so it neither reaches the
  // format errors nor triggers the mismatch warning.
  if (bytes.length === 0) return { ok: true, kind: 'image', content: '', mime: expected };
  switch (format) {
    case 'heif':
      return { ok: false, error: '图片实际格式为 HEIF/HEIC，暂不支持预览' };
    case 'svg':
      return { ok: false, error: '文件内容不是有效的图片格式（扩展名与实际内容不一致）' };
    case 'unknown':
      return { ok: false, error: '文件内容不是有效的图片格式（可能已损坏或被重命名为图片扩展名）' };
    default:
      return { ok: true, kind: 'image', content: await toBase64(bytes), mime };
  }
}
