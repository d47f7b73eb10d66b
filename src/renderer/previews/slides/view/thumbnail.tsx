/*
 * Shows a small, inert slide with a numbered button below it that selects the slide. An observer
 * on the parent column decides whether the slide is mounted, while the box keeps its height either
 * way, so the column's scroll positions hold. When a thumbnail becomes selected, it scrolls the
 * column until it is in view.
 */
import { useEffect, useRef, useState } from 'react';
import { pageZoom } from '../../../ui/page-zoom.ts';
import type { PptxDocument } from '../document/pptx-document.ts';
import { PptxSlideView } from './slide-view.tsx';

const DEFAULT_WIDTH = 112;
const MIN_HEIGHT = 24;
const ACTIVE_MARGIN = 6;

interface PptxThumbnailProps {
  doc: PptxDocument;
  pageIndex: number;
  selected: boolean;
  reloadKey?: number;
  width?: number;
  onSelect(): void;
}

/** Its parent is the scrolling column. The slide is drawn only while it is near the visible area. */
export function PptxThumbnail({ selected, width = DEFAULT_WIDTH, onSelect, ...slide }: PptxThumbnailProps) {
  const ref = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  const { pageSize } = slide.doc;
  // In a column 156 wide the pane passes a width of 138, so a slide 960 wide is drawn at about
  // 0.14.
  const scale = width / pageSize.width;
  const number = slide.pageIndex + 1;
  const isHidden = slide.doc.isHidden(slide.pageIndex);

  useEffect(() => {
    // One call can bring several changes for the same element, and the last is the current state.
    const observer = new IntersectionObserver((entries) => setNear(entries.at(-1)!.isIntersecting), {
      root: ref.current!.parentElement,
      rootMargin: '200px 0px',
    });
    observer.observe(ref.current!);
    return () => observer.disconnect();
  }, []);

  // Runs after the class names are updated, so the active thumbnail found in the column is the new
  // one.
  useEffect(() => {
    if (selected) keepActiveThumbVisible(ref.current!.parentElement!);
  }, [selected]);

  return (
    <div ref={ref} className={`zarn-pptx-thumb ${selected ? 'zarn-pptx-thumb-active' : ''}`}>
      <div
        className={`zarn-pptx-thumb-view ${isHidden ? 'zarn-pptx-thumb-hidden' : ''}`}
        style={{ height: Math.max(MIN_HEIGHT, Math.round(pageSize.height * scale)) }}
        inert
      >
        {isNear && <PptxSlideView {...slide} scale={scale} />}
      </div>
      <button
        type="button"
        className="zarn-pptx-thumb-index"
        aria-label={`第 ${number} 页`}
        title={isHidden ? '放映时跳过' : undefined}
        aria-current={selected ? 'page' : undefined}
        tabIndex={selected ? 0 : -1}
        onClick={onSelect}
      >
        {number}
      </button>
    </div>
  );
}

/** Scrolls the column by the least amount, and nothing around it. */
function keepActiveThumbVisible(column: HTMLElement): void {
  const thumb = column.querySelector('.zarn-pptx-thumb-active')!.getBoundingClientRect();
  const { top, bottom } = column.getBoundingClientRect();
  // Rectangles are divided by the page zoom to match scrollTop. A thumbnail that starts 10 pixels
  // above the column gives 16 at zoom 1, and 11 at zoom 2.
  const above = (top - thumb.top) / pageZoom() + ACTIVE_MARGIN;
  const below = (thumb.bottom - bottom) / pageZoom() + ACTIVE_MARGIN;
  // A thumbnail that sticks out at both ends is aligned by its top.
  if (above > 0) column.scrollTop -= above;
  else if (below > 0) column.scrollTop += below;
}
