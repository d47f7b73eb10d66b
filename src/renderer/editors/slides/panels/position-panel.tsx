/*
 * Draws the alignment buttons and number fields for where the selected elements sit, how large
 * they are and how far they are turned. The alignment buttons work on the whole selection, while
 * the fields appear for a single element and depend on what it can do. Each change goes to the
 * editor as a function that returns a copy of an element, so nothing is changed in place.
 */
import {
  AlignCenterHorizontal,
  AlignCenterVertical,
  AlignEndHorizontal,
  AlignEndVertical,
  AlignStartHorizontal,
  AlignStartVertical,
} from 'lucide-react';
import { CANVAS_WIDTH, type EditorElement } from '#shared/slides/model';
import { IconButton } from '../../../ui/icon-button.tsx';
import { heightOf, isResizable, isRotatable } from '../model/elements.ts';
import { growsWithText } from '../text/layout.ts';
import { useEditor } from '../view/context.ts';
import { Buttons, NumberField } from './fields.tsx';

const ALIGNMENTS = [
  ['靠左', AlignStartVertical, 'left', 0],
  ['水平居中', AlignCenterVertical, 'left', 0.5],
  ['靠右', AlignEndVertical, 'left', 1],
  ['靠上', AlignStartHorizontal, 'top', 0],
  ['垂直居中', AlignCenterHorizontal, 'top', 0.5],
  ['靠下', AlignEndHorizontal, 'top', 1],
] as const;

/** Aligns one element with the slide, or several with each other. */
export function PositionPanel({ selection }: { selection: EditorElement[] }) {
  const editor = useEditor();
  const [only] = selection.length === 1 ? selection : [];

  // The share is the part of the free space left before the element. With elements at 100 (50
  // wide) and 300 (100 wide), the span is 100 to 400, so 0.5 moves them to 225 and 200, and both
  // centre on 250.
  function align(edge: 'left' | 'top', share: number): void {
    const sizeOf = (one: EditorElement) => (edge === 'left' ? one.width : heightOf(one));
    const slideSize = CANVAS_WIDTH * (edge === 'left' ? 1 : editor.getSlideEditorViewportRatio());
    const start = only ? 0 : Math.min(...selection.map((one) => one[edge]));
    const end = only ? slideSize : Math.max(...selection.map((one) => one[edge] + sizeOf(one)));
    editor.updateSelection((one) => ({ ...one, [edge]: start + (end - start - sizeOf(one)) * share }));
  }

  // Call this only when a single element is selected, since it reads from that element without a
  // check. A missing value shows as 0.
  const field = (label: string, key: 'left' | 'top' | 'width' | 'height' | 'rotate', min?: number, max?: number) => (
    <NumberField
      {...{ label, min, max }}
      value={only![key] ?? 0}
      onChange={(value) => editor.updateSelection((one) => ({ ...one, [key]: value }))}
    />
  );
  return (
    <>
      <Buttons>
        {ALIGNMENTS.map(([label, icon, edge, share]) => (
          <IconButton key={label} {...{ label, icon }} onClick={() => align(edge, share)} />
        ))}
      </Buttons>
      {only && field('水平位置', 'left')}
      {only && field('垂直位置', 'top')}
      {only && isResizable(only) && field('宽度', 'width', 1)}
      {only && isResizable(only) && !growsWithText(only) && field('高度', 'height', 1)}
      {only && isRotatable(only) && field('旋转', 'rotate', -360, 360)}
    </>
  );
}
