import type { ClipboardContent } from '#shared/desktop/embedded';
import { encodeBase64 } from '../previews/preview-bytes.ts';

/** Reads what the user pastes. Call it while the "paste" event is handled, because the data is gone afterwards. */
export async function readPaste(data: DataTransfer): Promise<ClipboardContent> {
  const [text, html] = [data.getData('text/plain'), data.getData('text/html')];
  const picture = [...data.files].find(({ type }) => type.startsWith('image/'));
  return { text, html, png: picture ? await readPng(picture).catch(() => '') : '' };
}

async function readPng(picture: Blob): Promise<string> {
  return encodeBase64(await (picture.type === 'image/png' ? picture : await toPng(picture)).arrayBuffer());
}

/** A browser's clipboard takes no other format. */
async function toPng(picture: Blob): Promise<Blob> {
  const image = await createImageBitmap(picture);
  const canvas = new OffscreenCanvas(image.width, image.height);
  canvas.getContext('2d')!.drawImage(image, 0, 0);
  image.close();
  return canvas.convertToBlob();
}
