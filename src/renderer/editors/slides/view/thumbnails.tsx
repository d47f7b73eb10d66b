/*
 * Lists the slides as numbered buttons with small drawings, and lets the user open and reorder
 * them. Clicks, keys, drops and the menu end in `moveSlide` or `setSlideEditorSlideIndex`, and the
 * rows follow the state that results. The list holds a single menu, which acts on the current
 * slide: the mouse press that precedes the menu has already made its row the current one.
 */
import { type KeyboardEvent, memo, useEffect, useRef, useState } from 'react';
import { CANVAS_WIDTH, type EditorSlide } from '#shared/slides/model';
import { MenuItem, type Point, PointMenu } from '../../../ui/menu.tsx';
import { SlideView } from '../drawing/slide-view.tsx';
import { moveSlide } from '../model/commands.ts';
import { useEditor, useEditorState } from './context.ts';
import styles from './slide-editor.module.css';

/**
 * In CSS pixels. At a ratio of 0.5625 a miniature is 96 by 54.
 */
const WIDTH = 96;
const REDRAW_DELAY_MS = 250;
/**
 * A type of its own keeps dragged files and plain text from being accepted as slides.
 */
const DRAG_TYPE = 'application/x-zarn-slide';
const STEPS: Record<string, number> = { ArrowUp: -1, PageUp: -1, ArrowDown: 1, PageDown: 1 };

export function Thumbnails() {
  const editor = useEditor();
  const slides = useEditorState((state) => state.slides);
  const index = useEditorState((state) => state.slideIndex);
  // React keeps the setter the same between renders, so handing it to the rows does not defeat
  // their `memo`.
  const [menuAt, setMenuAt] = useState<Point>();
  return (
    <div className={styles.thumbnails} role="group" aria-label="幻灯片列表">
      {slides.map((slide, at) => (
        <Thumbnail key={slide.id} slide={slide} index={at} isCurrent={at === index} onMenu={setMenuAt} />
      ))}
      {menuAt && (
        <PointMenu at={menuAt} onClose={() => setMenuAt(undefined)}>
          <MenuItem disabled={index === 0} onSelect={() => moveSlide(editor, index, index - 1)}>
            上移
          </MenuItem>
          <MenuItem disabled={index === slides.length - 1} onSelect={() => moveSlide(editor, index, index + 1)}>
            下移
          </MenuItem>
        </PointMenu>
      )}
    </div>
  );
}

interface ThumbnailProps {
  slide: EditorSlide;
  index: number;
  isCurrent: boolean;
  onMenu(at: Point): void;
}

/** The slide is drawn only while it is near the visible area, and follows edits when they pause. */
const Thumbnail = memo(function Thumbnail({ slide, index, isCurrent, onMenu }: ThumbnailProps) {
  const editor = useEditor();
  const ref = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  const [shown, setShown] = useState(slide);
  const ratio = editor.getSlideEditorViewportRatio();
  const isHidden = editor.drawings.isHidden(slide);

  useEffect(() => {
    // One call can carry several changes of the same row, and the last entry is the newest.
    const observer = new IntersectionObserver((entries) => setNear(entries.at(-1)!.isIntersecting), {
      root: ref.current!.parentElement,
      rootMargin: '100px 0px',
    });
    observer.observe(ref.current!);
    return () => observer.disconnect();
  }, []);

  useEffect(() => {
    // Each new `slide` cancels the timer before it. Edits at 0, 100 and 200 ms lead to one redraw
    // at 450 ms.
    const timer = setTimeout(() => setShown(slide), REDRAW_DELAY_MS);
    return () => clearTimeout(timer);
  }, [slide]);

  useEffect(() => {
    const row = ref.current!;
    if (!isCurrent) return;
    row.scrollIntoView({ block: 'nearest' });
    // Moves the focus only if it is already in the list; otherwise a change of page would take it
    // from the stage or a field. As `index` is a dependency, a current slide that is moved is also
    // followed.
    if (row.parentElement!.contains(document.activeElement)) row.querySelector('button')!.focus();
  }, [isCurrent, index]);

  function step(event: KeyboardEvent): void {
    // Other keys give undefined and keep their normal effect.
    const by = STEPS[event.key];
    if (!by) return;
    event.preventDefault();
    if (event.altKey) moveSlide(editor, index, index + by);
    else editor.setSlideEditorSlideIndex(index + by);
  }

  return (
    <div ref={ref} className={styles.thumbnail}>
      <button
        type="button"
        aria-label={`第 ${index + 1} 页`}
        title={isHidden ? '放映时跳过' : undefined}
        aria-current={isCurrent ? 'page' : undefined}
        tabIndex={isCurrent ? 0 : -1}
        draggable
        onMouseDown={() => editor.setSlideEditorSlideIndex(index)}
        onClick={() => editor.setSlideEditorSlideIndex(index)}
        onKeyDown={step}
        onContextMenu={(event) => {
          event.preventDefault();
          onMenu({ x: event.clientX, y: event.clientY });
        }}
        onDragStart={(event) => event.dataTransfer.setData(DRAG_TYPE, slide.id)}
        onDragOver={(event) => event.dataTransfer.types.includes(DRAG_TYPE) && event.preventDefault()}
        onDrop={({ dataTransfer }) => {
          // The id still finds the slide if the order has changed since the drag began. The
          // browser reveals the data only on drop, so `onDragOver` can check no more than the
          // type, and an unknown id gives -1 here.
          const from = editor.state.slides.findIndex(({ id }) => id === dataTransfer.getData(DRAG_TYPE));
          if (from >= 0) moveSlide(editor, from, index);
        }}
      >
        {index + 1}
      </button>
      <div
        className={styles.miniature}
        data-hidden={isHidden || undefined}
        style={{ width: WIDTH, height: WIDTH * ratio }}
        inert
      >
        {isNear && (
          <SlideView
            slide={shown}
            slideIndex={index}
            drawings={editor.drawings}
            ratio={ratio}
            scale={WIDTH / CANVAS_WIDTH}
          />
        )}
      </div>
    </div>
  );
});
