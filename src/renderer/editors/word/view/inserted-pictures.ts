import { uprightPicture } from '../../pictures/redraw.ts';
import type { WordEngine } from '../elements/engine.ts';

/**
 * The editor stores photos as they come, which Word may show lying on their side, and leaves the caret in front of an
 * inserted picture, where it refuses the next one. This prevents both.
 */
export function repairInsertedPictures({ surface }: WordEngine): void {
  if (!surface) return;
  const insertImage = surface.insertImage.bind(surface);
  surface.insertImage = async (input) => {
    const original = new Blob([input.bytes as BlobPart], { type: input.mime });
    const picture = await uprightPicture(original);
    const size = picture === original ? {} : await sizeOf(picture, input);
    const result = await insertImage({ ...input, ...size, bytes: new Uint8Array(await picture.arrayBuffer()) });
    // The editor fails if the caret moves before it has finished.
    if (result.ok) setTimeout(() => moveBehind(surface, input));
    return result;
  };
}

interface PrintedSize {
  widthPoints: number;
  heightPoints: number;
}

/** The editor knows that a JPEG picture is turned, but not a PNG. */
async function sizeOf(picture: Blob, { widthPoints, heightPoints }: PrintedSize): Promise<PrintedSize> {
  const { width, height } = await createImageBitmap(picture);
  const isKnown = width > height === widthPoints > heightPoints;
  return isKnown ? { widthPoints, heightPoints } : { widthPoints: heightPoints, heightPoints: widthPoints };
}

function moveBehind(
  surface: NonNullable<WordEngine['surface']>,
  { paragraphId, offset }: { paragraphId: string; offset: number },
): void {
  const { anchor, head } = surface.state().selection;
  if ([anchor, head].every((end) => end.paragraphId === paragraphId && end.offset === offset))
    surface.navigate('right');
}
