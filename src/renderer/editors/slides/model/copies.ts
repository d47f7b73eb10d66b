import type { EditorElement } from '#shared/slides/model';
import { isCreatable } from '#shared/slides/save/changes';
import { snapshotElement } from '#shared/slides/snapshot/element';
import { elementText } from '#shared/slides/text';
import type { Origin } from '../drawing/deck-drawings.ts';
import { boxFormatOf, uniformContent } from '../text/rich-text.ts';
import { freshId } from './ids.ts';
import type { SlideEditor } from './slide-editor.ts';

const PASTE_OFFSET = 10;

export interface CopiedElements {
  elements: EditorElement[];
  origins: (Origin | undefined)[];
  drawings: SlideEditor['drawings'];
}

export const copiedElements = ({
  selection,
  drawings,
}: Pick<SlideEditor, 'selection' | 'drawings'>): CopiedElements => ({
  elements: selection,
  origins: selection.map(({ id }) => drawings.origins.get(id)),
  drawings,
});

/** The copies lose their identity in the file, so a save treats them as new. Leaves out what a save can't add. */
export function copiesFor(editor: SlideEditor, { elements, origins, drawings }: CopiedElements): EditorElement[] {
  const isSameSlide = editor.slide.elements.some(({ id }) => id === elements[0]?.id);
  const offset = isSameSlide ? PASTE_OFFSET : 0;
  const groupIds = new Map(elements.map(({ groupId }) => [groupId, freshId('group')]));
  const copies = elements.map(({ sourceId: _sourceId, sourceName: _sourceName, groupId, ...element }, index) => {
    const copy: EditorElement = {
      ...element,
      id: freshId('element'),
      left: element.left + offset,
      top: element.top + offset,
      ...(groupId && { groupId: groupIds.get(groupId) }),
    };
    // A new text box is saved with one format, so it is shown with one.
    if (copy.type === 'text') return { ...copy, content: uniformContent(elementText(copy), boxFormatOf(copy.content)) };
    // Slides of another width have another scale. Without its origin, a picture is drawn as it will be saved.
    const isForeignPicture = copy.type === 'image' && drawings !== editor.drawings;
    if (origins[index] && !isForeignPicture) editor.drawings.origins.set(copy.id, origins[index]);
    return copy;
  });
  return copies.filter((copy) => isCreatable(snapshotElement(copy)));
}
