import { type RefObject, useLayoutEffect, useMemo, useRef } from 'react';
import { flushSync } from 'react-dom';
import Moveable from 'react-moveable';
import { CANVAS_WIDTH, type EditorElement } from '#shared/slides/model';
import { isResizable, isRotatable } from '../model/elements.ts';
import { growsWithText } from '../text/layout.ts';
import { useEditor, useEditorState, useSlide } from './context.ts';
import { ELEMENT_ID_PREFIX } from './hit.ts';

const ALL_SIDES = ['nw', 'n', 'ne', 'w', 'e', 'sw', 's', 'se'];
const SNAP_SIDES = { top: true, left: true, bottom: true, right: true, center: true, middle: true };
const MIN_SIZE = 4;
/** A click that slips by fewer pixels moves nothing. */
const DRAG_THRESHOLD = 3;
const MAX_GUIDES = 40;

/** Moves the selection, and resizes and turns a single element. */
export function Handles({ moveable, scale }: { moveable: RefObject<Moveable | null>; scale: number }) {
  const editor = useEditor();
  const { elements } = useSlide();
  const selectedIds = useEditorState((state) => state.selectedIds);
  const isTyping = useEditorState((state) => state.isTyping);
  const active = elements.find(({ id }) => id === selectedIds.at(-1));
  const start = useRef({ elements: [] as EditorElement[], hasMoved: false });
  const guides = useMemo(
    () =>
      editor.slide.elements
        .filter(({ id }) => !selectedIds.includes(id))
        .slice(-MAX_GUIDES)
        .map(({ id }) => `#${ELEMENT_ID_PREFIX}${id}`),
    [editor, selectedIds],
  );
  useLayoutEffect(() => {
    if (!moveable.current?.isDragging()) moveable.current?.updateRect();
  }, [moveable, active, scale]);
  if (!active) return null;

  const begin = () => void (start.current = { elements: editor.selection, hasMoved: false });
  // The library measures the element right after each event.
  const update = (change: (first: EditorElement) => Partial<EditorElement>) =>
    flushSync(() =>
      editor.updateSelection((now) => ({ ...now, ...change(start.current.elements.find(({ id }) => id === now.id)!) })),
    );
  const isSingle = selectedIds.length === 1;
  const slideHeight = CANVAS_WIDTH * editor.getSlideEditorViewportRatio();
  return (
    <Moveable
      key={active.id}
      ref={moveable}
      target={`#${ELEMENT_ID_PREFIX}${active.id}`}
      flushSync={flushSync}
      zoom={1 / scale}
      origin={false}
      draggable={!isTyping}
      resizable={isSingle && isResizable(active)}
      rotatable={isSingle && isRotatable(active)}
      renderDirections={growsWithText(active) ? ['w', 'e'] : ALL_SIDES}
      throttleRotate={1}
      preventDefault={false}
      snappable
      snapThreshold={4}
      isDisplaySnapDigit={false}
      snapGap={false}
      snapDirections={SNAP_SIDES}
      elementSnapDirections={SNAP_SIDES}
      elementGuidelines={guides}
      verticalGuidelines={[0, CANVAS_WIDTH / 2, CANVAS_WIDTH]}
      horizontalGuidelines={[0, slideHeight / 2, slideHeight]}
      onDragStart={begin}
      onDrag={({ beforeDist: [x = 0, y = 0] }) => {
        start.current.hasMoved ||= Math.hypot(x, y) * scale > DRAG_THRESHOLD;
        if (start.current.hasMoved) update(({ left, top }) => ({ left: left + x, top: top + y }));
      }}
      onResizeStart={(event) => {
        begin();
        event.setMin([MIN_SIZE, MIN_SIZE]);
        editor.setResizing(true);
      }}
      onResize={({ width, height, drag: { beforeDist } }) =>
        update((first) => ({
          left: first.left + beforeDist[0]!,
          top: first.top + beforeDist[1]!,
          width,
          ...(!growsWithText(first) && { height }),
        }))
      }
      onResizeEnd={() => editor.setResizing(false)}
      onRotateStart={begin}
      onRotate={({ beforeDist }) =>
        update(({ rotate = 0 }) => ({ rotate: (((rotate + beforeDist) % 360) + 360) % 360 }))
      }
    />
  );
}
