import { isWebAddress } from '../markdown/links.ts';
import { copyTextToClipboard } from '../ui/clipboard.ts';

/** Smaller ones belong to what they stand beside, such as a portrait. */
const LEAST_WIDTH = 64;
/** A drawing has no pixels of its own, and would be blurred in print. */
const DRAWING_SCALE = 2;

/** Returns how to copy the picture or diagram at the element, if there is one. */
export function pictureCopy(target: Element): (() => Promise<void>) | undefined {
  const diagram = target.closest('[data-kind="mermaid"] svg');
  if (diagram) return () => copyDiagram(diagram);
  if (!(target instanceof HTMLImageElement) || target.width < LEAST_WIDTH) return undefined;
  // The window may draw a picture from another host, but not read it.
  return isWebAddress(target.src) ? () => copyTextToClipboard(target.src) : () => copyImage(target);
}

async function copyDiagram(diagram: Element): Promise<void> {
  const { toXml } = await import('../markdown/svg-xml.ts');
  const { width, height } = diagram.getBoundingClientRect();
  const image = new Image(width, height);
  image.src = `data:image/svg+xml,${encodeURIComponent(toXml(diagram.outerHTML))}`;
  await image.decode();
  return copyImage(image);
}

async function copyImage(image: HTMLImageElement): Promise<void> {
  const isDrawing = /^data:image\/svg/i.test(image.src);
  const [width, height] = isDrawing
    ? [image.width * DRAWING_SCALE, image.height * DRAWING_SCALE]
    : [image.naturalWidth, image.naturalHeight];
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d')!.drawImage(image, 0, 0, width, height);
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob() })]);
}
