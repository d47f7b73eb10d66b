/*
 * Draws the current slide at a size that fits the stage and turns mouse and key events into calls
 * on the editor. The handlers sit on one outer element, find the slide element or table cell under
 * the pointer, and change the selection through `editor.select`; the new state comes back through
 * the hooks. A plain press on an element is handed on to Moveable, while a drag that starts beside
 * the elements belongs to Selecto. While `isPicking` is set, the mouse handlers do nothing and
 * neither of these two is rendered.
 */
import { type KeyboardEvent, type MouseEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type Moveable from 'react-moveable';
import Selecto from 'react-selecto';
import { CANVAS_WIDTH } from '#shared/slides/model';
import { anchorFromRect } from '../../../composer/element-comment/request.ts';
import { useElementSize } from '../../../previews/use-element-size.ts';
import { SlideFrame } from '../drawing/slide-view.tsx';
import { holdsText, isInRange } from '../model/elements.ts';
import type { SlideEditor } from '../model/slide-editor.ts';
import { useEditor, useEditorState, useSlide } from './context.ts';
import { EditableElement } from './editable-element.tsx';
import { Handles } from './handles.tsx';
import { ELEMENT_ID_PREFIX, type PptHit, cellNodeOf, readPptHit, throughEmpty, wrapperOf } from './hit.ts';
import { handleStageKey, useStageClipboard } from './stage-input.ts';
import { StageMenu, type StageMenuRequest } from './stage-menu.tsx';
import { useSpokenSelection } from './use-spoken-selection.ts';
import styles from './stage.module.css';

const MARGIN = 20;
const FIELDS = '[contenteditable="true"], textarea';
const HANDLES = '.moveable-control-box';

/** Shows the current slide for editing. `zoom` 1 fits it into the stage. */
export function Stage({ zoom, isPicking }: { zoom: number; isPicking: boolean }) {
  const editor = useEditor();
  const slide = useSlide();
  const slideIndex = useEditorState((state) => state.slideIndex);
  const isTyping = useEditorState((state) => state.isTyping);
  const ref = useRef<HTMLDivElement>(null);
  const moveable = useRef<Moveable>(null);
  // State rather than a ref, so that the stage renders again once the element exists and Selecto
  // can get it.
  const [container, setContainer] = useState<HTMLElement | null>(null);
  const [menu, setMenu] = useState<StageMenuRequest>();
  const ratio = editor.getSlideEditorViewportRatio();
  const room = useElementSize(ref);
  // The tighter side decides. With a ratio of 0.5625, a room of 1000 by 600 allows a width of 960
  // across and 560 / 0.5625 = 995 down, so the page becomes 960 wide at zoom 1.
  const fit = Math.min(room.width - 2 * MARGIN, (room.height - 2 * MARGIN) / ratio) / CANVAS_WIDTH;
  // A stage smaller than its two margins gives a negative fit, which the floor replaces before the
  // zoom is applied.
  const scale = Math.max(0.05, fit) * zoom;
  useStageClipboard(editor, ref);
  useSpokenSelection(editor, ref);

  /** Fields, handles and menus handle their own events. */
  const ownTarget = (event: MouseEvent) => {
    const { target } = event;
    // React also passes up events from portals, whose nodes lie outside the stage's DOM, hence the
    // check with `contains`.
    const isOwn = !isPicking && target instanceof Element && ref.current!.contains(target);
    return isOwn && !target.closest(`${FIELDS}, ${HANDLES}`) ? throughEmpty(event, target) : undefined;
  };

  function press(event: MouseEvent): void {
    const target = ownTarget(event);
    const hit = target && readPptHit(target);
    if (!target || event.button !== 0) return;
    // The keys reach `handleKey` only while the focus is inside the stage.
    ref.current!.focus({ preventScroll: true });
    // With Shift, a press on an empty place keeps the selection, so that a drag from there can add
    // to it.
    if (!hit) return event.shiftKey ? undefined : editor.select([]);
    // The handles must be rendered for the new selection before `moveable.current` is asked to
    // drag, so the update cannot wait for React's next batch.
    flushSync(() => selectByPress(editor, hit, event.shiftKey));
    // An element that only now got the handles has missed the press.
    if (!event.shiftKey && !moveable.current?.isDragging()) moveable.current?.dragStart(event.nativeEvent);
  }

  function startTyping(event: MouseEvent): void {
    // On a small slide, the handles that come with the first click cover the text.
    const isOnHandle = (event.target as Element).closest(HANDLES);
    // The list runs from the topmost node down, so this finds the first slide element under the
    // handles.
    const behind = isOnHandle && document.elementsFromPoint(event.clientX, event.clientY).find(wrapperOf);
    const target = behind ? throughEmpty(event, behind) : ownTarget(event);
    const { elementId, cell } = (target && readPptHit(target)) ?? {};
    const element = slide.elements.find(({ id }) => id === elementId);
    if (!element) return;
    // A cell is typed into directly and becomes a range of one. An element without text is only
    // selected.
    editor.select([element.id], {
      cells: cell && { from: cell, to: cell },
      isTyping: !!cell || holdsText(element),
      typingPoint: { x: event.clientX, y: event.clientY },
    });
  }

  function openMenu(event: MouseEvent): void {
    const node = event.target as Element;
    if (isPicking || !ref.current!.contains(node)) return;
    event.preventDefault();
    const isInText = Boolean(node.closest(FIELDS));
    const target = isInText ? node : throughEmpty(event, node);
    const hit = readPptHit(target);
    const { selectedIds, cells } = editor.state;
    // A right click inside the selection keeps it, so the menu can act on several elements or
    // cells. For a table, the clicked cell must also lie in the selected range.
    const isSelected =
      hit && selectedIds.includes(hit.elementId) && (!hit.cell || (cells && isInRange(cells, hit.cell)));
    if (hit && !isSelected) selectByPress(editor, hit, false);
    // The anchor is the cell if one was hit, otherwise the whole element.
    const anchor = hit && anchorFromRect((cellNodeOf(target) ?? wrapperOf(target)!).getBoundingClientRect());
    if (isInText && !editor.requestSlideEditorContextComment) return;
    setMenu({ at: { x: event.clientX, y: event.clientY }, target: hit && { ...hit, anchor }, isInText });
  }

  function handleKey(event: KeyboardEvent): void {
    if (!ref.current!.contains(event.target as Node) || !handleStageKey(editor, event)) return;
    event.preventDefault();
    event.stopPropagation();
    // `isTyping` is still the value from before the key, so a key that ends the typing also brings
    // the focus back to the stage.
    if (isTyping) ref.current!.focus({ preventScroll: true });
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- The role hands the keys to the stage.
    <div
      ref={ref}
      className={styles.stage}
      role="application"
      aria-label="幻灯片画布"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- As above.
      tabIndex={0}
      onMouseDown={press}
      onDoubleClick={startTyping}
      onContextMenu={openMenu}
      onKeyDown={handleKey}
    >
      <div ref={setContainer} className={styles.surround} style={{ padding: MARGIN }}>
        <div className={styles.page} style={{ width: CANVAS_WIDTH * scale, height: CANVAS_WIDTH * ratio * scale }}>
          <SlideFrame
            key={slide.id}
            slide={slide}
            slideIndex={slideIndex}
            drawings={editor.drawings}
            ratio={ratio}
            scale={scale}
          >
            {slide.elements.map((element) => (
              <EditableElement key={element.id} element={element} />
            ))}
            {!isPicking && <Handles moveable={moveable} scale={scale} />}
          </SlideFrame>
        </div>
      </div>
      {container && !isPicking && (
        <Selecto
          dragContainer={container}
          selectableTargets={[() => [...container.querySelectorAll<HTMLElement>(`[id^="${ELEMENT_ID_PREFIX}"]`)]]}
          selectByClick={false}
          hitRate={100}
          dragCondition={({ inputEvent }) => !wrapperOf(inputEvent.target) && !inputEvent.target.closest(HANDLES)}
          onSelectEnd={({ selected, isClick }) => {
            // With a hit rate of 100, an element counts only if the drawn frame covers it
            // completely.
            const ids = selected.map((wrapper) => readPptHit(wrapper)!.elementId);
            // Adds to what is selected now. Without Shift, `press` has already emptied the
            // selection, so only the framed elements remain.
            if (!isClick) editor.select([...new Set([...editor.state.selectedIds, ...ids])]);
          }}
        />
      )}
      {menu && <StageMenu {...menu} onClose={() => setMenu(undefined)} />}
    </div>
  );
}

/** A press selects an element with its group. Shift adds or removes it, or extends the range of cells. */
function selectByPress(editor: SlideEditor, { elementId, cell }: PptHit, isExtending: boolean): void {
  const { selectedIds, cells } = editor.state;
  const { elements } = editor.slide;
  const isSelected = selectedIds.includes(elementId);
  // `from` stays where the range began and only `to` moves, so repeated Shift presses grow or
  // shrink the same range.
  if (cell && isExtending && isSelected && cells) return editor.select(selectedIds, { cells: { ...cells, to: cell } });

  const groupId = elements.find(({ id }) => id === elementId)?.groupId;
  // An element without a group forms a group of one; the check of `groupId` keeps other ungrouped
  // elements out.
  const group = elements.filter((one) => one.id === elementId || (groupId && one.groupId === groupId));
  const groupIds = group.map(({ id }) => id);
  if (isExtending && isSelected) return editor.select(selectedIds.filter((id) => !groupIds.includes(id)));
  // A plain press on a selected element keeps the whole selection, so that all of it can be
  // dragged.
  const chosen = isSelected ? selectedIds : [...new Set([...(isExtending ? selectedIds : []), ...groupIds])];
  // The pressed element goes last. With `a` selected, Shift on `b` from the group `b`, `c` gives
  // `a`, `b`, `c` and then `a`, `c`, `b`.
  const ids = [...chosen.filter((id) => id !== elementId), elementId];
  editor.select(ids, { cells: cell && ids.length === 1 ? { from: cell, to: cell } : undefined });
}
