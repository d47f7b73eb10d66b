/*
 * Decides how a file is moderated from its name and MIME type, and which audio encoding to declare
 * for it. Both lookups normalize case and surrounding spaces first. A file can be of the audio
 * kind and still have no encoding, as "a.ogg" does, so callers must handle null.
 */
import { extname } from 'node:path';

export type RiskFileKind = 'image' | 'video' | 'audio' | 'file';
export type AudioEncoding = 'mp3' | 'aac' | 'amr' | 'pcm';

const IMAGE_EXTENSIONS = [
  'jpg',
  'jpeg',
  'jfif',
  'png',
  'gif',
  'bmp',
  'webp',
  'tif',
  'tiff',
  'heic',
  'heif',
  'avif',
  'svg',
  'ico',
];
const VIDEO_EXTENSIONS = ['mp4', 'm4v', 'mov', 'webm', 'mkv', 'avi', 'wmv', 'flv', 'mpg', 'mpeg', 'm2ts', '3gp'];
const AUDIO_EXTENSIONS = ['mp3', 'aac', 'm4a', 'amr', 'wav', 'ogg', 'oga', 'opus', 'flac', 'wma', 'aiff'];

/** Keyed by file extension or MIME type. */
const AUDIO_ENCODINGS = new Map<string, AudioEncoding>([
  ['mp3', 'mp3'],
  ['aac', 'aac'],
  ['m4a', 'aac'],
  ['amr', 'amr'],
  ['wav', 'pcm'],
  ['audio/mpeg', 'mp3'],
  ['audio/mp3', 'mp3'],
  ['audio/aac', 'aac'],
  ['audio/x-aac', 'aac'],
  ['audio/mp4', 'aac'],
  ['audio/m4a', 'aac'],
  ['audio/amr', 'amr'],
  ['audio/x-wav', 'pcm'],
  ['audio/wav', 'pcm'],
  ['audio/wave', 'pcm'],
]);

/** Selects the kind of moderation for a file. The MIME type takes precedence over the extension. */
export function riskFileKind(name: string, mimeType = ''): RiskFileKind {
  // "image/png" gives "image" straight away, while "application/pdf" doesn't match and leaves the
  // choice to the extension.
  const family = /^(image|video|audio)\//.exec(mimeType.trim().toLowerCase())?.[1];
  if (family) return family as RiskFileKind;
  const extension = riskFileExtension(name);
  if (IMAGE_EXTENSIONS.includes(extension)) return 'image';
  if (VIDEO_EXTENSIONS.includes(extension)) return 'video';
  return AUDIO_EXTENSIONS.includes(extension) ? 'audio' : 'file';
}

/** Returns null if the service doesn't support the file's encoding. */
export function audioEncodingForFile(name: string, mimeType = ''): AudioEncoding | null {
  // The extension comes first here, unlike in `riskFileKind`: "a.wav" sent as "audio/mpeg" gives
  // "pcm". The MIME type helps when the extension is missing or unlisted.
  return AUDIO_ENCODINGS.get(riskFileExtension(name)) ?? AUDIO_ENCODINGS.get(mimeType.trim().toLowerCase()) ?? null;
}

function riskFileExtension(name: string): string {
  // "Clip.MP4" gives "mp4". A name without an extension gives an empty string, which is in none of
  // the lists.
  return extname(name.trim()).slice(1).toLowerCase();
}
