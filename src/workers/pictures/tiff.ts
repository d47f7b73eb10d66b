import { type IFD, decode, decodeImage, toRGBA8 } from 'utif2';

const PAGE_GAP = 16;
/** More pixels than this are scaled down. */
const MAX_PIXELS = 48_000_000;
const MAX_SIDE = 32_000;
/** A page that claims to be larger is refused. */
const MAX_PAGE_PIXELS = 200_000_000;

const tagOf = (page: IFD, tag: number) => Number((page[`t${tag}`] as number[] | undefined)?.[0] ?? 0);
const sizeOf = (page: IFD) => ({ width: tagOf(page, 256), height: tagOf(page, 257) });
const isThumbnail = (page: IFD) => (tagOf(page, 254) & 1) === 1;

/** Returns a PNG with all pages below each other, as a scan may have several. */
export async function tiffToDataUrl(buffer: ArrayBuffer): Promise<string> {
  const pages = decode(buffer).filter(
    (page) => sizeOf(page).width > 0 && sizeOf(page).height > 0 && !isThumbnail(page),
  );
  const sizes = pages.map(sizeOf);
  if (pages.length === 0 || sizes.some(({ width, height }) => width * height > MAX_PAGE_PIXELS)) {
    throw new Error('The TIFF file has no page that can be shown');
  }
  const width = Math.max(...sizes.map((size) => size.width));
  const height = sizes.reduce((sum, size) => sum + size.height + PAGE_GAP, -PAGE_GAP);
  const scale = Math.min(1, Math.sqrt(MAX_PIXELS / (width * height)), MAX_SIDE / width, MAX_SIDE / height);

  const canvas = new OffscreenCanvas(Math.ceil(width * scale), Math.ceil(height * scale));
  const context = canvas.getContext('2d')!;
  context.scale(scale, scale);
  let top = 0;
  for (const page of pages) {
    decodeImage(buffer, page);
    const pixels = new ImageData(new Uint8ClampedArray(toRGBA8(page)), page.width, page.height);
    context.drawImage(await createImageBitmap(pixels), 0, top);
    top += page.height + PAGE_GAP;
    // Otherwise the decoded pages of a long scan would pile up.
    page.data = new Uint8Array();
  }
  return readAsDataUrl(await canvas.convertToBlob());
}

function readAsDataUrl(blob: Blob): Promise<string> {
  const reader = new FileReader();
  return new Promise((resolve, reject) => {
    reader.addEventListener('load', () => resolve(reader.result as string));
    reader.addEventListener('error', () => reject(reader.error ?? new Error('The picture could not be read')));
    reader.readAsDataURL(blob);
  });
}
