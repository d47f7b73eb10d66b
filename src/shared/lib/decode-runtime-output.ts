/** Decodes process output, which on Chinese Windows may be UTF-8 or GB18030. */
export function decodeRuntimeOutput(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gb18030').decode(bytes);
  }
}
