import { X } from 'lucide-react';
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { CANVAS_WIDTH } from '#shared/slides/model';
import { handlePreviewLinkClick, isSafeExternalHref } from '../../../previews/links.ts';
import type { Navigate } from '../../../previews/slides/document/pptx-document.ts';
import { isOnPlayer } from '../../../previews/slides/view/navigation.tsx';
import { useElementSize } from '../../../previews/use-element-size.ts';
import { openInBrowser } from '../../../store/open-in-browser.ts';
import { IconButton } from '../../../ui/icon-button.tsx';
import { SlideView } from '../drawing/slide-view.tsx';
import { useEditor } from './context.ts';
import { TRANSITIONS, prepareAnimations } from './playback.ts';
import styles from './slide-editor.module.css';

const TRANSITION_MS = 500;

/** Plays the slides from the current one, with their transitions and animations, and tells where the user ends. */
export function Slideshow({ onClose }: { onClose(slideIndex: number): void }) {
  // A file that is written meanwhile doesn't disturb the show.
  const [editor] = useState(useEditor());
  const [{ slides, slideIndex }] = useState(editor.state);
  const [index, setIndex] = useState(slideIndex);
  const dialog = useRef<HTMLDialogElement>(null);
  const page = useRef<HTMLDivElement>(null);
  const clicks = useRef<Animation[][]>([]);
  /** After the last slide there is an empty page, or one press too many would show the editor to the audience. */
  const slide = slides[index];

  useLayoutEffect(() => dialog.current!.showModal(), []);
  useLayoutEffect(() => {
    // A link that was followed has taken the focus with it.
    dialog.current!.focus();
    if (!slide) return undefined;
    page.current!.animate(TRANSITIONS[slide.turningMode ?? ''] ?? [], TRANSITION_MS);
    const [atOnce = [], ...later] = prepareAnimations(page.current!, slide.animations);
    clicks.current = later;
    for (const animation of atOnce) animation.play();
    return () => [atOnce, ...later].flat().forEach((animation) => animation.cancel());
  }, [slide]);

  const ratio = editor.getSlideEditorViewportRatio();
  const room = useElementSize(dialog);
  const width = Math.min(room.width, room.height / ratio);

  function nextShown(step: 1 | -1): number {
    let next = index + step;
    while (slides[next] && editor.drawings.isHidden(slides[next]!)) next += step;
    return next;
  }

  function advance(): void {
    const click = slide && clicks.current.shift();
    if (click) for (const animation of click) animation.play();
    else if (slide) setIndex(nextShown(1));
    else dialog.current!.close();
  }

  function followLink({ slideIndex: target, url }: Parameters<Navigate>[0]): void {
    const to = slides.findIndex(({ sourceId }) => sourceId === `slide-${target! + 1}`);
    if (url && isSafeExternalHref(url)) openInBrowser(url);
    else if (to >= 0) setIndex(to);
  }

  function handleKey(event: KeyboardEvent): void {
    event.stopPropagation();
    if (event.target !== dialog.current) return;
    if (['ArrowRight', 'ArrowDown', 'PageDown', ' ', 'Enter'].includes(event.key)) advance();
    else if (['ArrowLeft', 'ArrowUp', 'PageUp'].includes(event.key) && slides[nextShown(-1)]) setIndex(nextShown(-1));
  }

  return createPortal(
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- The dialog has the focus.
    <dialog
      ref={dialog}
      className={styles.show}
      aria-label="幻灯片放映"
      tabIndex={-1}
      onClose={() => onClose(slide ? index : nextShown(-1))}
      onKeyDown={handleKey}
    >
      <div
        className={styles.showArea}
        role="presentation"
        onClickCapture={(event) => {
          // Neither a link nor a video may keep the show's keys.
          dialog.current!.focus();
          handlePreviewLinkClick(event, event.currentTarget);
        }}
        onClick={(event) => isOnPlayer(event) || advance()}
      >
        {slide ? (
          <div key={slide.id} ref={page} className={styles.showPage} style={{ width, height: width * ratio }}>
            <SlideView
              slide={slide}
              slideIndex={index}
              drawings={editor.drawings}
              ratio={ratio}
              scale={width / CANVAS_WIDTH}
              onNavigate={followLink}
            />
          </div>
        ) : (
          <p className={styles.showEnd}>放映结束，单击退出</p>
        )}
      </div>
      <div className={styles.showClose}>
        <IconButton icon={X} label="退出放映" onClick={() => dialog.current!.close()} />
      </div>
    </dialog>,
    document.body,
  );
}
