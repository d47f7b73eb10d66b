/*
 * Draws one slide into a surface element and, in pick mode, lays a button over each of its
 * elements. The document does the drawing in a layout effect, outside React, so React must not
 * render children into the surface. A link that the drawing reports leads to another slide through
 * the caller, or to the browser if its address passes the check.
 */
import { type MouseEvent, useEffectEvent, useLayoutEffect, useMemo, useRef } from 'react';
import { officeFontStack } from '#shared/files/office-fonts';
import { openInBrowser } from '../../../store/open-in-browser.ts';
import { handlePreviewLinkClick, isSafeExternalHref } from '../../links.ts';
import { type SlideElement, slideElementKey } from '../document/page-elements.ts';
import type { PptxDocument } from '../document/pptx-document.ts';
import { applyNoWrapText } from './no-wrap.ts';
import './slides.css';

const FONT_FAMILY = officeFontStack();
const TOOLTIP_LENGTH = 40;

interface PptxSlideViewProps {
  doc: PptxDocument;
  pageIndex: number;
  scale: number;
  /**
   * A new value draws the same page again.
   */
  reloadKey?: number;
  pickMode?: boolean;
  onPick?(element: SlideElement): void;
  /** Called for a click on a link to another slide. */
  onGoToPage?(pageIndex: number): void;
}

/** One slide. It is drawn at its natural size and scaled by a transform, so zooming never redraws it. */
export function PptxSlideView(props: PptxSlideViewProps) {
  const { doc, pageIndex, scale, reloadKey, pickMode, onPick, onGoToPage } = props;
  const { width, height } = doc.pageSize;
  const surfaceRef = useRef<HTMLDivElement>(null);
  // Computed in pick mode only, since the overlay is the only user of these elements.
  const elements = useMemo(() => (pickMode ? doc.getPageElements(pageIndex) : undefined), [doc, pageIndex, pickMode]);

  const navigate = useEffectEvent(({ slideIndex, url }: { slideIndex?: number; url?: string }) => {
    // The link disappears with its slide, and would take the focus and the keys for turning pages with it.
    surfaceRef.current!.closest<HTMLElement>('[tabindex]')?.focus();
    // Compared with undefined because 0, the first slide, is a valid target.
    if (slideIndex !== undefined) onGoToPage?.(slideIndex);
    else if (url && isSafeExternalHref(url)) openInBrowser(url);
  });

  // Runs before the browser paints, and the old slide is cleaned up before the new one is drawn.
  useLayoutEffect(() => {
    const surface = surfaceRef.current!;
    let drawing: { dispose(): void } | undefined;
    try {
      // The effect event keeps onGoToPage out of the dependencies, so a new callback from the
      // parent doesn't redraw the slide.
      drawing = doc.renderPage(pageIndex, surface, (target) => navigate(target));
      // Must follow the drawing, because it searches the boxes that the renderer has just made.
      applyNoWrapText(surface, doc.getNoWrapTexts(pageIndex));
    } catch {
      // The slide stays blank, and the others can still be shown.
    }
    return () => {
      // There is no drawing if renderPage threw. The surface is emptied all the same, as nodes may
      // be left in it.
      drawing?.dispose();
      surface.replaceChildren();
    };
  }, [doc, pageIndex, reloadKey]);

  const followLink = (event: MouseEvent) => handlePreviewLinkClick(event, event.currentTarget);
  // A transform doesn't change the space an element takes in the layout, so the outer box gets the
  // scaled size. A slide 960 wide at scale 0.5 takes up 480.
  return (
    <div className="zarn-pptx-slide" style={{ width: width * scale, height: height * scale }} data-zarn-pptx-content>
      <div className="zarn-pptx-page" style={{ width, height, transform: `scale(${scale})`, fontFamily: FONT_FAMILY }}>
        <div ref={surfaceRef} onClickCapture={followLink} onAuxClick={followLink} data-zarn-pptx-render-surface />
        {elements && (
          <div data-pptx-element-overlay>
            {elements.map((element) => (
              <PptxElementButton key={slideElementKey(element)} element={element} onPick={onPick} />
            ))}
          </div>
        )}
      </div>
    </div>
  );
}

function PptxElementButton({ element, onPick }: { element: SlideElement } & Pick<PptxSlideViewProps, 'onPick'>) {
  const { nodeId, nodeName, nodeType, slideIndex, text, bounds } = element;
  // Doubling leaves a free level for table cells. With a zIndex of 3 an element gets 6 and a cell
  // 7, still below the 8 of an element with 4.
  const zIndex = element.zIndex * 2 + (nodeType === 'table-cell' ? 1 : 0);
  return (
    <button
      type="button"
      className="zarn-pptx-element-btn"
      style={{ left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height, zIndex }}
      aria-label={text || nodeName || nodeType}
      title={nodeName || text?.slice(0, TOOLTIP_LENGTH) || nodeType}
      data-zarn-pptx-element
      data-node-id={nodeId}
      data-node-type={nodeType}
      data-slide-index={slideIndex}
      data-node-name={nodeName}
      onClick={() => onPick?.(element)}
    />
  );
}
