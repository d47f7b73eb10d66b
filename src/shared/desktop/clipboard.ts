import type { ClipboardContent } from './embedded.ts';

// These also run in a page, where they are sent as source. So they use nothing from outside themselves.

export async function writeClipboard({ text, html, png }: ClipboardContent): Promise<void> {
  const parts: Record<string, Blob> = {};
  if (text) parts['text/plain'] = new Blob([text], { type: 'text/plain' });
  if (html) parts['text/html'] = new Blob([html], { type: 'text/html' });
  if (png) {
    const binary = atob(png);
    const bytes = new Uint8Array(binary.length);
    for (let index = 0; index < binary.length; index += 1) bytes[index] = binary.charCodeAt(index);
    parts['image/png'] = new Blob([bytes], { type: 'image/png' });
  }
  const isEmpty = Object.keys(parts).length === 0;
  await (isEmpty ? navigator.clipboard.writeText('') : navigator.clipboard.write([new ClipboardItem(parts)]));
}

export async function readClipboard(): Promise<ClipboardContent> {
  // Otherwise the browser removes what programs such as Excel need to recognise their own content.
  const options = { unsanitized: ['text/html'] };
  const read: (wanted: typeof options) => Promise<ClipboardItems> = navigator.clipboard.read.bind(navigator.clipboard);
  const [item] = await read(options);
  const partOf = async (type: string) => (item?.types.includes(type) ? item.getType(type) : new Blob());
  const [text, html, picture] = await Promise.all(['text/plain', 'text/html', 'image/png'].map(partOf));
  const bytes = new Uint8Array(await picture!.arrayBuffer());
  let binary = '';
  for (const byte of bytes) binary += String.fromCharCode(byte);
  return { text: await text!.text(), html: await html!.text(), png: btoa(binary) };
}
