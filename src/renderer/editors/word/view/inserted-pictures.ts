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
    const picture = await uprightPicture(new Blob([input.bytes as BlobPart], { type: input.mime }));
    const result = await insertImage({ ...input, bytes: new Uint8Array(await picture.arrayBuffer()) });
    // The editor fails if the caret moves before it has finished.
    if (result.ok) setTimeout(() => moveBehind(surface, input));
    return result;
  };
}

function moveBehind(
  surface: NonNullable<WordEngine['surface']>,
  { paragraphId, offset }: { paragraphId: string; offset: number },
): void {
  const { anchor, head } = surface.state().selection;
  if ([anchor, head].every((end) => end.paragraphId === paragraphId && end.offset === offset))
    surface.navigate('right');
}
