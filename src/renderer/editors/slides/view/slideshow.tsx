import { X } from 'lucide-react';
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { CANVAS_WIDTH } from '#shared/slides/model';
import { useElementSize } from '../../../previews/use-element-size.ts';
import { IconButton } from '../../../ui/icon-button.tsx';
import { SlideView } from '../drawing/slide-view.tsx';
import { useEditor } from './context.ts';
import { TRANSITIONS, prepareAnimations } from './playback.ts';
import styles from './slide-editor.module.css';

const TRANSITION_MS = 500;

/** Plays the slides from the current one, with their transitions and animations. */
export function Slideshow({ onClose }: { onClose(): void }) {
  const editor = useEditor();
  const [{ slides, slideIndex }] = useState(editor.state);
  const [index, setIndex] = useState(slideIndex);
  const dialog = useRef<HTMLDialogElement>(null);
  const page = useRef<HTMLDivElement>(null);
  const clicks = useRef<Animation[][]>([]);
  const slide = slides[index]!;

  useLayoutEffect(() => {
    dialog.current!.showModal();
    dialog.current!.focus();
  }, []);
  useLayoutEffect(() => {
    page.current!.animate(TRANSITIONS[slide.turningMode ?? ''] ?? [], TRANSITION_MS);
    const [atOnce = [], ...later] = prepareAnimations(page.current!, slide.animations);
    clicks.current = later;
    for (const animation of atOnce) animation.play();
    return () => [atOnce, ...later].flat().forEach((animation) => animation.cancel());
  }, [slide]);

  const ratio = editor.getSlideEditorViewportRatio();
  const room = useElementSize(dialog);
  const width = Math.min(room.width, room.height / ratio);

  function advance(): void {
    const click = clicks.current.shift();
    if (click) for (const animation of click) animation.play();
    else if (index + 1 < slides.length) setIndex(index + 1);
    else dialog.current!.close();
  }

  function handleKey(event: KeyboardEvent): void {
    event.stopPropagation();
    if (event.target !== dialog.current) return;
    if (['ArrowRight', 'ArrowDown', 'PageDown', ' ', 'Enter'].includes(event.key)) advance();
    else if (['ArrowLeft', 'ArrowUp', 'PageUp'].includes(event.key)) setIndex(Math.max(0, index - 1));
  }

  return createPortal(
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- The dialog has the focus.
    <dialog
      ref={dialog}
      className={styles.show}
      aria-label="幻灯片放映"
      tabIndex={-1}
      onClose={onClose}
      onKeyDown={handleKey}
    >
      <div className={styles.showArea} role="presentation" onClick={advance}>
        <div key={slide.id} ref={page} className={styles.showPage} style={{ width, height: width * ratio }}>
          <SlideView slide={slide} drawings={editor.drawings} ratio={ratio} scale={width / CANVAS_WIDTH} />
        </div>
      </div>
      <div className={styles.showClose}>
        <IconButton icon={X} label="退出放映" onClick={() => dialog.current!.close()} />
      </div>
    </dialog>,
    document.body,
  );
}
