/*
 * Works out from the name of a file or URL how it is shown, without reading any content. A table
 * of types, grouped by extensions, is spread at load time into a map with one entry per extension.
 * fileTypeOf looks a path up there, previewKindOf reduces its viewer to the form the core returns,
 * and previewKind makes the final choice after sorting out web pages and unsupported files. The
 * size limits are only declared here; none of these functions checks them.
 */
import { fileExtension } from './preview-paths.ts';

/** The form in which the core returns a file. "binary" is a raw office document. */
export type PreviewKind = 'text' | 'image' | 'pdf' | 'binary' | 'media';

/** How a path or URL is shown. */
export type PreviewTargetKind = 'browser' | 'image' | 'pdf' | 'office' | 'media' | 'unsupported' | 'text';

const MIB = 1024 * 1024;
export const MAX_TEXT_PREVIEW_BYTES = 5 * MIB;
export const MAX_IMAGE_PREVIEW_BYTES = 30 * MIB;
export const MAX_MEDIA_PREVIEW_BYTES = 100 * MIB;
/** Applies to PDFs, office documents and the files of the editors. */
export const MAX_BINARY_PREVIEW_BYTES = 64 * MIB;
/**
 * Lower than the 64 MiB for office documents in general. The message below spells out the 50 MiB,
 * so the two have to change together.
 */
export const MAX_SPREADSHEET_PREVIEW_BYTES = 50 * MIB;
export const SPREADSHEET_TOO_LARGE = '表格过大（超过 50 MiB），无法预览';

/**
 * The union makes `mime` mandatory for images, PDFs, office documents and media, and optional for
 * the other viewers.
 */
export type FileType = {
  icon: 'text' | 'code' | 'sheet' | 'slides' | 'image' | 'media' | 'archive' | 'other';
  /** The dock plug-in that edits the file. */
  editor?: 'word-editor' | 'sheet-editor' | 'ppt-editor';
  /** Links to the file open in the browser. The viewer shows its source. */
  isWebPage?: true;
} & (
  | { viewer: 'code' | 'markdown' | 'none'; mime?: string }
  | { viewer: 'image' | 'pdf' | 'docx' | 'xlsx' | 'pptx' | 'video' | 'audio'; mime: string }
);

/**
 * As a Record over all viewers, this fails to compile when a new viewer has no entry. Note that
 * `none` maps to text: previewKindOf("a.zip") is "text", so a caller that has to tell unsupported
 * files apart must check the viewer, as previewKind does.
 */
const PREVIEW_KINDS: Record<FileType['viewer'], PreviewKind> = {
  code: 'text',
  markdown: 'text',
  none: 'text',
  image: 'image',
  pdf: 'pdf',
  docx: 'binary',
  xlsx: 'binary',
  pptx: 'binary',
  video: 'media',
  audio: 'media',
};

const OOXML = 'application/vnd.openxmlformats-officedocument';

/** Keyed by extensions, in lower case and without the dot. */
const FILE_TYPES: Record<string, FileType> = {
  'txt log': { viewer: 'code', icon: 'text', mime: 'text/plain' },
  'md markdown': { viewer: 'markdown', icon: 'text', mime: 'text/markdown' },
  'mdx rst rtf tex srt vtt': { viewer: 'code', icon: 'text' },
  csv: { viewer: 'code', icon: 'sheet', mime: 'text/csv' },
  tsv: { viewer: 'code', icon: 'sheet' },
  json: { viewer: 'code', icon: 'code', mime: 'application/json' },
  'jsonc jsonl yaml yml toml ini cfg conf properties xml': { viewer: 'code', icon: 'code' },
  'js jsx mjs cjs ts tsx vue svelte css scss less': { viewer: 'code', icon: 'code' },
  'py java kt scala go rs c h cc cpp hpp cs swift dart php rb lua r': { viewer: 'code', icon: 'code' },
  'sql graphql proto sh bash zsh ps1 bat cmd gradle diff patch': { viewer: 'code', icon: 'code' },
  'html htm': { viewer: 'code', icon: 'code', mime: 'text/html', isWebPage: true },
  xhtml: { viewer: 'code', icon: 'code', isWebPage: true },

  png: { viewer: 'image', icon: 'image', mime: 'image/png' },
  'jpg jpeg jfif': { viewer: 'image', icon: 'image', mime: 'image/jpeg' },
  gif: { viewer: 'image', icon: 'image', mime: 'image/gif' },
  webp: { viewer: 'image', icon: 'image', mime: 'image/webp' },
  bmp: { viewer: 'image', icon: 'image', mime: 'image/bmp' },
  ico: { viewer: 'image', icon: 'image', mime: 'image/x-icon' },
  'tif tiff': { viewer: 'image', icon: 'image', mime: 'image/tiff' },
  avif: { viewer: 'image', icon: 'image', mime: 'image/avif' },
  'heic heif': { viewer: 'image', icon: 'image', mime: 'image/heif' },
  svg: { viewer: 'image', icon: 'image', mime: 'image/svg+xml' },

  pdf: { viewer: 'pdf', icon: 'text', mime: 'application/pdf' },
  docx: { viewer: 'docx', icon: 'text', mime: `${OOXML}.wordprocessingml.document`, editor: 'word-editor' },
  docm: { viewer: 'docx', icon: 'text', mime: 'application/vnd.ms-word.document.macroEnabled.12' },
  xlsx: { viewer: 'xlsx', icon: 'sheet', mime: `${OOXML}.spreadsheetml.sheet`, editor: 'sheet-editor' },
  xlsm: { viewer: 'xlsx', icon: 'sheet', mime: 'application/vnd.ms-excel.sheet.macroEnabled.12' },
  pptx: { viewer: 'pptx', icon: 'slides', mime: `${OOXML}.presentationml.presentation`, editor: 'ppt-editor' },
  pptm: { viewer: 'pptx', icon: 'slides', mime: 'application/vnd.ms-powerpoint.presentation.macroEnabled.12' },

  'mp4 m4v': { viewer: 'video', icon: 'media', mime: 'video/mp4' },
  webm: { viewer: 'video', icon: 'media', mime: 'video/webm' },
  ogv: { viewer: 'video', icon: 'media', mime: 'video/ogg' },
  mov: { viewer: 'video', icon: 'media', mime: 'video/quicktime' },
  mp3: { viewer: 'audio', icon: 'media', mime: 'audio/mpeg' },
  wav: { viewer: 'audio', icon: 'media', mime: 'audio/wav' },
  m4a: { viewer: 'audio', icon: 'media', mime: 'audio/mp4' },
  aac: { viewer: 'audio', icon: 'media', mime: 'audio/aac' },
  'ogg opus': { viewer: 'audio', icon: 'media', mime: 'audio/ogg' },
  flac: { viewer: 'audio', icon: 'media', mime: 'audio/flac' },

  doc: { viewer: 'none', icon: 'text', mime: 'application/msword' },
  xls: { viewer: 'none', icon: 'sheet', mime: 'application/vnd.ms-excel' },
  ppt: { viewer: 'none', icon: 'slides', mime: 'application/vnd.ms-powerpoint' },
  zip: { viewer: 'none', icon: 'archive', mime: 'application/zip' },
  'rar 7z tar gz tgz bz2 xz': { viewer: 'none', icon: 'archive' },
  'wps odt epub': { viewer: 'none', icon: 'text' },
  'xlsb et ods numbers': { viewer: 'none', icon: 'sheet' },
  'dps odp': { viewer: 'none', icon: 'slides' },
  'psd ai': { viewer: 'none', icon: 'image' },
  'avi mkv wmv flv wma': { viewer: 'none', icon: 'media' },
  'iso dmg exe dll msi so dylib bin apk jar class pyc wasm o lib lnk': { viewer: 'none', icon: 'other' },
  'ttf otf woff woff2 db sqlite': { viewer: 'none', icon: 'other' },
};

/** Most files without a known extension are text. */
const UNKNOWN_TYPE: FileType = { viewer: 'code', icon: 'other' };

/**
 * Each key is split at its spaces, so 'jpg jpeg jfif' gives three entries that share one object.
 * In a plain object, "a.constructor" would find the inherited constructor; a Map reports it as
 * unknown. If an extension were listed twice, the later type would win.
 */
const TYPES_BY_EXTENSION = new Map<string, FileType>(
  Object.entries(FILE_TYPES).flatMap(([extensions, type]) => extensions.split(' ').map((each) => [each, type])),
);

/**
 * The returned object is shared by all callers, so it must not be changed. A name such as
 * "Dockerfile" yields the extension "dockerfile", which isn't in the table and so falls back to
 * the unknown type, shown as text.
 */
export function fileTypeOf(path: string): FileType {
  return TYPES_BY_EXTENSION.get(fileExtension(path)) ?? UNKNOWN_TYPE;
}

/** Returns the extensions of the matching types, with the dot. */
export function extensionsWhere(matches: (type: FileType) => boolean): string[] {
  // Only the table is searched, never the unknown type. Asking for the editor 'word-editor' gives
  // ['.docx'], because docm has no editor.
  return [...TYPES_BY_EXTENSION].filter(([, type]) => matches(type)).map(([extension]) => `.${extension}`);
}

/** Picks the form of the preview from the file name. */
export function previewKindOf(path: string): PreviewKind {
  return PREVIEW_KINDS[fileTypeOf(path).viewer];
}

export const isPdfPreviewTarget = (path: string): boolean => previewKindOf(path) === 'pdf';
/**
 * Includes the macro formats docm, xlsm and pptm, but not doc, xls and ppt, whose viewer is
 * 'none'.
 */
export const isOfficePreviewTarget = (path: string): boolean => previewKindOf(path) === 'binary';
export const isWebPreviewTarget = (path: string): boolean =>
  /^https?:\/\//i.test(path.trim()) || !!fileTypeOf(path).isWebPage;

export function previewKind(path: string): PreviewTargetKind {
  // This has to come first: a URL ending in ".png" belongs in the browser, and "a.html" would
  // otherwise come out as text.
  if (isWebPreviewTarget(path)) return 'browser';
  // Must precede previewKindOf, which reports these files as text.
  if (fileTypeOf(path).viewer === 'none') return 'unsupported';
  const kind = previewKindOf(path);
  return kind === 'binary' ? 'office' : kind;
}
