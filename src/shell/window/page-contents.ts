import type { HeldFile } from '#shared/bridge/contract';
import { HELD_FILES } from '../page-origin.ts';
import { noteChosenPath } from '../platform/shares.ts';
import type { Page } from './pages.ts';

export async function localPathOf(page: Promise<Page>, { heldFile }: HeldFile): Promise<string> {
  const { session } = await page;
  const expression = `${HELD_FILES}.get(${Number(heldFile)})`;
  const { objectId } = (await session.send('Runtime.evaluate', { expression })).result;
  if (!objectId) return '';
  try {
    const { path } = await session.send('DOM.getFileInfo', { objectId });
    noteChosenPath(path);
    return path;
  } finally {
    session.send('Runtime.releaseObject', { objectId }).catch(() => undefined);
  }
}

/** Redraws the image on a canvas, so that the result is a valid PNG whatever format was copied. */
const READ_IMAGE = `(async () => {
  const items = await navigator.clipboard.read();
  const offers = items.flatMap((item) => item.types.map((type) => ({ item, type })));
  const offer = offers.find(({ type }) => type === 'image/png') ?? offers.find(({ type }) => type.startsWith('image/'));
  if (!offer) return '';
  const picture = await createImageBitmap(await offer.item.getType(offer.type));
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext('2d').drawImage(picture, 0, 0);
  const reader = new FileReader();
  reader.readAsDataURL(await canvas.convertToBlob({ type: 'image/png' }));
  await new Promise((resolve) => (reader.onloadend = resolve));
  return reader.result.slice(reader.result.indexOf(',') + 1);
})().catch(() => '')`;

export async function readClipboardImage(page: Promise<Page>): Promise<Buffer | undefined> {
  const { session } = await page;
  const { result } = await session.send('Runtime.evaluate', {
    expression: READ_IMAGE,
    awaitPromise: true,
    returnByValue: true,
  });
  return typeof result.value === 'string' && result.value ? Buffer.from(result.value, 'base64') : undefined;
}
