export function decodeBase64(content: string): ArrayBuffer {
  // The native decoder is many times faster, but older browsers lack it.
  const { fromBase64 } = Uint8Array as { fromBase64?(text: string): Uint8Array<ArrayBuffer> };
  if (fromBase64) return fromBase64(content).buffer;
  const text = atob(content);
  const bytes = new Uint8Array(text.length);
  for (let index = 0; index < text.length; index += 1) bytes[index] = text.charCodeAt(index);
  return bytes.buffer;
}

/** Returns a source for an image or a player. The caller revokes it when it is no longer shown. */
export function imageSrcFromPreview(content: string, mime = 'application/octet-stream'): string {
  if (content.startsWith('data:')) return content;
  // An SVG behind an object URL has our origin, so its scripts could run if it were dragged out of its image element.
  // A TIFF is converted before it is shown.
  if (mime === 'image/svg+xml' || mime === 'image/tiff') return `data:${mime};base64,${content}`;
  return URL.createObjectURL(new Blob([decodeBase64(content)], { type: mime }));
}

export function encodeBase64(buffer: ArrayBuffer): string {
  const bytes: Uint8Array & { toBase64?(): string } = new Uint8Array(buffer);
  if (bytes.toBase64) return bytes.toBase64();
  let text = '';
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text);
}
