import { fileExtension } from './preview-paths.ts';

export type PreviewKind = 'text' | 'image' | 'pdf' | 'binary' | 'media';

const MIB = 1024 * 1024;
export const MAX_TEXT_PREVIEW_BYTES = 2 * MIB;
export const MAX_IMAGE_PREVIEW_BYTES = 20 * MIB;
export const MAX_MEDIA_PREVIEW_BYTES = 50 * MIB;
/** Applies to both previewing and editing documents. */
export const MAX_BINARY_PREVIEW_BYTES = 50 * MIB;

const OFFICE = 'application/vnd.openxmlformats-officedocument';
const MIME_TYPES: Record<Exclude<PreviewKind, 'text'>, Record<string, string>> = {
  image: {
    png: 'image/png',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    gif: 'image/gif',
    webp: 'image/webp',
    bmp: 'image/bmp',
    ico: 'image/x-icon',
    tif: 'image/tiff',
    tiff: 'image/tiff',
    avif: 'image/avif',
    heic: 'image/heif',
    heif: 'image/heif',
    svg: 'image/svg+xml',
  },
  pdf: { pdf: 'application/pdf' },
  binary: {
    docx: `${OFFICE}.wordprocessingml.document`,
    docm: 'application/vnd.ms-word.document.macroEnabled.12',
    xlsx: `${OFFICE}.spreadsheetml.sheet`,
    xlsm: 'application/vnd.ms-excel.sheet.macroEnabled.12',
    pptx: `${OFFICE}.presentationml.presentation`,
    pptm: 'application/vnd.ms-powerpoint.presentation.macroEnabled.12',
  },
  media: {
    mp3: 'audio/mpeg',
    wav: 'audio/wav',
    m4a: 'audio/mp4',
    ogg: 'audio/ogg',
    flac: 'audio/flac',
    mp4: 'video/mp4',
    webm: 'video/webm',
    mov: 'video/quicktime',
  },
};

/** Picks the preview kind from the file name. */
export function previewKindOf(path: string): { kind: PreviewKind; mime?: string } {
  const extension = fileExtension(path);
  for (const [kind, types] of Object.entries(MIME_TYPES)) {
    if (Object.hasOwn(types, extension)) return { kind: kind as PreviewKind, mime: types[extension] };
  }
  return { kind: 'text' };
}
