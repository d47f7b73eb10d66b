import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist';
import { type CSSProperties, memo, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useDerivedState } from '../use-derived-state.ts';
import type { Size } from '../use-element-size.ts';
import { copyPages, selectionEndPages } from './copy-pages.ts';
import { drawPage, erasePage } from './draw-page.ts';
import styles from './pdf-preview.module.css';

const PAGE_GAP_PX = 12;
/** Pages are drawn while they are within this distance of the visible area. */
const DRAWN_MARGIN = '100%';

interface PdfPagesProps {
  pdf: PDFDocumentProxy;
  firstPage: Size;
  /** The scale at which pages are laid out. */
  scale: number;
  /** The scale at which pages are drawn. It lags behind during a resize, which stretches the canvases. */
  drawnScale: number;
}

/** The column of pages. Its parent scrolls. Every page has a placeholder, but only the near ones hold a canvas. */
export function PdfPages({ pdf, firstPage, scale, drawnScale }: PdfPagesProps) {
  const columnRef = useRef<HTMLDivElement>(null);
  const [near, setNear] = useState<ReadonlySet<number>>(new Set([1]));

  useEffect(() => {
    const column = columnRef.current!;
    const pages = new Set<number>();
    const observer = new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting } of entries) {
          pages[isIntersecting ? 'add' : 'delete'](Number((target as HTMLElement).dataset.page));
        }
        setNear(new Set([...pages, ...selectionEndPages()]));
      },
      { root: column.parentElement, rootMargin: DRAWN_MARGIN },
    );
    for (const page of column.children) observer.observe(page);
    return () => observer.disconnect();
  }, [pdf.numPages]);

  useEffect(() => {
    const column = columnRef.current!;
    // After Ctrl+A, the selection begins outside the column.
    const scroller = column.parentElement!;
    const copy = (event: ClipboardEvent) => copyPages(event, pdf, column.children);
    scroller.addEventListener('copy', copy);
    return () => scroller.removeEventListener('copy', copy);
  }, [pdf]);

  // Keeps the reading position when the scale changes.
  useLayoutEffect(() => {
    const column = columnRef.current!;
    const scroller = column.parentElement!;
    const position = scroller.scrollTop / scroller.scrollHeight;
    column.style.setProperty('--scale', String(scale));
    if (position > 0) scroller.scrollTop = position * scroller.scrollHeight;
  }, [scale]);

  return (
    <div ref={columnRef} className={styles.column} style={{ gap: PAGE_GAP_PX, ...sizeVariables(firstPage) }}>
      {Array.from({ length: pdf.numPages }, (_, index) => (
        <PdfPage key={index} pdf={pdf} number={index + 1} scale={near.has(index + 1) ? drawnScale : undefined} />
      ))}
    </div>
  );
}

function sizeVariables({ width, height }: Size): CSSProperties {
  return { '--page-width': `${width}px`, '--page-height': `${height}px` } as CSSProperties;
}

/** Without a scale the page is only a placeholder, which has the size of the first page until it has been drawn. */
const PdfPage = memo(function PdfPage({
  pdf,
  number,
  scale,
}: {
  pdf: PDFDocumentProxy;
  number: number;
  scale?: number;
}) {
  const ref = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState<Size>();
  const [hasFailed, setFailed] = useDerivedState<boolean>(pdf);
  const loaded = useRef<PDFPageProxy>(undefined);

  useEffect(() => {
    const element = ref.current!;
    if (scale === undefined) {
      if (element.firstChild) erasePage(element);
      loaded.current?.cleanup();
      return;
    }
    const replaced = new AbortController();
    const { signal } = replaced;
    pdf
      .getPage(number)
      .then(async (page) => {
        if (signal.aborted) return;
        loaded.current = page;
        setSize(page.getViewport({ scale: 1 }));
        await drawPage(element, page, scale, signal);
        setFailed(false);
      })
      .catch(() => !signal.aborted && setFailed(true));
    return () => replaced.abort();
  }, [pdf, number, scale, setFailed]);

  return (
    <div
      ref={ref}
      className="pdf-page"
      style={size && sizeVariables(size)}
      data-page={number}
      data-error={hasFailed ? '无法显示此页' : undefined}
    />
  );
});
