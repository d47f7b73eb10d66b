/*
 * Shows the current slide in a modal dialog on the body, scaled to fit. It has no slide number of
 * its own: clicks, links and the pager use the pane's navigation, so the pane is on the same slide
 * when the show ends. Escape and the close button both lead to the dialog's close event, which
 * calls onClose.
 */
import { X } from 'lucide-react';
import { useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { IconButton } from '../../../ui/icon-button.tsx';
import { useElementSize } from '../../use-element-size.ts';
import type { PptxDocument } from '../document/pptx-document.ts';
import { isOnPlayer, keepFocusOnHost, type SlideNavigation, SlidePager } from './navigation.tsx';
import { PptxSlideView } from './slide-view.tsx';
import { DESIGN_WIDTH, fitZoom } from './use-stage-zoom.tsx';

const MARGIN = 16;
const MIN_ZOOM = 0.05;

interface SlideshowProps {
  doc: PptxDocument;
  navigation: SlideNavigation;
  onClose(): void;
}

/** Covers the window until Escape is pressed. A click shows the next slide, and keys bubble up to the pane. */
export function Slideshow({ doc, navigation, onClose }: SlideshowProps) {
  const ref = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    ref.current!.showModal();
    // Otherwise a control inside the dialog could hold the focus, and Space would press it instead
    // of turning the page.
    ref.current!.focus();
  }, []);
  // The size is 0 by 0 until it is measured, which for a 16:9 slide gives (0 - 16) / 720, a
  // negative zoom. The minimum keeps the scale positive.
  const zoom = Math.max(MIN_ZOOM, fitZoom(doc.pageSize, useElementSize(ref), MARGIN));
  // After the last slide to show, next is undefined and a click does nothing.
  const { current, next, goTo } = navigation;

  return createPortal(
    <dialog ref={ref} className="zarn-pptx-player" aria-label="幻灯片放映" tabIndex={-1} onClose={onClose}>
      <div
        className="zarn-pptx-player-mount"
        role="presentation"
        onClick={(event) => (isOnPlayer(event) ? ref.current!.focus() : goTo(next))}
      >
        <PptxSlideView
          doc={doc}
          pageIndex={current - 1}
          scale={(zoom * DESIGN_WIDTH) / doc.pageSize.width}
          onGoToPage={(index) => goTo(index + 1)}
        />
      </div>
      <div className="zarn-pptx-player-close">
        <IconButton icon={X} label="退出放映" onClick={() => ref.current!.close()} />
      </div>
      <div className="zarn-pptx-player-bar" role="presentation" onMouseDown={keepFocusOnHost}>
        <SlidePager {...navigation} />
      </div>
    </dialog>,
    document.body,
  );
}
