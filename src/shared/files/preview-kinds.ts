import { fileExtension } from './preview-paths.ts';

/** The form in which the core returns a file. "binary" is a raw office document. */
export type PreviewKind = 'text' | 'image' | 'pdf' | 'binary' | 'media';

/** The viewer that a path or URL needs. */
export type PreviewTargetKind = 'browser' | 'image' | 'pdf' | 'office' | 'media' | 'unsupported' | 'text';

const MIB = 1024 * 1024;
export const MAX_TEXT_PREVIEW_BYTES = 5 * MIB;
export const MAX_IMAGE_PREVIEW_BYTES = 30 * MIB;
export const MAX_MEDIA_PREVIEW_BYTES = 100 * MIB;
/** Applies to PDFs, office documents and the files of the editors. */
export const MAX_BINARY_PREVIEW_BYTES = 64 * MIB;

const IMAGE_TYPES = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['bmp', 'image/bmp'],
  ['ico', 'image/x-icon'],
  ['tif', 'image/tiff'],
  ['tiff', 'image/tiff'],
  ['avif', 'image/avif'],
  ['heic', 'image/heif'],
  ['heif', 'image/heif'],
  ['svg', 'image/svg+xml'],
]);
const OFFICE = 'application/vnd.openxmlformats-officedocument';
const OFFICE_TYPES = new Map([
  ['docx', `${OFFICE}.wordprocessingml.document`],
  ['docm', 'application/vnd.ms-word.document.macroEnabled.12'],
  ['xlsx', `${OFFICE}.spreadsheetml.sheet`],
  ['xlsm', 'application/vnd.ms-excel.sheet.macroEnabled.12'],
  ['pptx', `${OFFICE}.presentationml.presentation`],
  ['pptm', 'application/vnd.ms-powerpoint.presentation.macroEnabled.12'],
]);
const VIDEO_TYPES = new Map([
  ['mp4', 'video/mp4'],
  ['m4v', 'video/mp4'],
  ['webm', 'video/webm'],
  ['ogv', 'video/ogg'],
  ['mov', 'video/quicktime'],
]);
const AUDIO_TYPES = new Map([
  ['mp3', 'audio/mpeg'],
  ['wav', 'audio/wav'],
  ['m4a', 'audio/mp4'],
  ['aac', 'audio/aac'],
  ['ogg', 'audio/ogg'],
  ['opus', 'audio/ogg'],
  ['flac', 'audio/flac'],
]);

const setOf = (words: string): ReadonlySet<string> => new Set(words.trim().split(/\s+/));

// All extensions are in lower case and without the dot.
export const IMAGE_EXTENSIONS: ReadonlySet<string> = new Set(IMAGE_TYPES.keys());
export const PDF_EXTENSIONS = setOf('pdf');
export const OFFICE_EXTENSIONS: ReadonlySet<string> = new Set(OFFICE_TYPES.keys());
export const VIDEO_EXTENSIONS: ReadonlySet<string> = new Set(VIDEO_TYPES.keys());
export const AUDIO_EXTENSIONS: ReadonlySet<string> = new Set(AUDIO_TYPES.keys());
/** Known text formats. Files with an unknown extension are tried as text too. */
export const TEXT_EXTENSIONS = setOf(`
  txt log md markdown mdx rst tex csv tsv json jsonc jsonl yaml yml toml ini cfg conf properties xml
  js jsx mjs cjs ts tsx vue svelte css scss less py java kt scala go rs c h cc cpp hpp cs swift dart php rb lua r
  sql graphql proto sh bash zsh ps1 bat cmd gradle diff patch srt vtt
`);
const WEB_EXTENSIONS = setOf('html htm xhtml');
const UNSUPPORTED_EXTENSIONS = setOf(`
  zip rar 7z tar gz tgz bz2 xz iso dmg exe dll msi so dylib bin apk jar class pyc wasm o lib lnk
  doc xls xlsb ppt wps et dps odt ods odp epub psd ai ttf otf woff woff2 db sqlite avi mkv wmv flv wma
`);

export const isWebPreviewTarget = (path: string): boolean =>
  /^https?:\/\//i.test(path.trim()) || WEB_EXTENSIONS.has(fileExtension(path));
export const isImagePreviewTarget = (path: string): boolean => IMAGE_EXTENSIONS.has(fileExtension(path));
export const isPdfPreviewTarget = (path: string): boolean => PDF_EXTENSIONS.has(fileExtension(path));
export const isOfficePreviewTarget = (path: string): boolean => OFFICE_EXTENSIONS.has(fileExtension(path));
export const isMediaPreviewTarget = (path: string): boolean => mediaMimeType(path) !== undefined;

export const imageMimeType = (path: string): string | undefined => IMAGE_TYPES.get(fileExtension(path));
export const officeMimeType = (path: string): string | undefined => OFFICE_TYPES.get(fileExtension(path));

export function mediaMimeType(path: string): string | undefined {
  const extension = fileExtension(path);
  return VIDEO_TYPES.get(extension) ?? AUDIO_TYPES.get(extension);
}

export function previewKind(path: string): PreviewTargetKind {
  if (isWebPreviewTarget(path)) return 'browser';
  if (isImagePreviewTarget(path)) return 'image';
  if (isPdfPreviewTarget(path)) return 'pdf';
  if (isOfficePreviewTarget(path)) return 'office';
  if (isMediaPreviewTarget(path)) return 'media';
  return UNSUPPORTED_EXTENSIONS.has(fileExtension(path)) ? 'unsupported' : 'text';
}

/** Picks the form of the preview from the file name. */
export function previewKindOf(path: string): { kind: PreviewKind; mime?: string } {
  if (isImagePreviewTarget(path)) return { kind: 'image', mime: imageMimeType(path) };
  if (isPdfPreviewTarget(path)) return { kind: 'pdf', mime: 'application/pdf' };
  if (isOfficePreviewTarget(path)) return { kind: 'binary', mime: officeMimeType(path) };
  return isMediaPreviewTarget(path) ? { kind: 'media', mime: mediaMimeType(path) } : { kind: 'text' };
}
