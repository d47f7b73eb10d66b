import { useEffect, useState } from 'react';
import type { WordEngine } from '../elements/engine.ts';

const PAGE_DELAY_MS = 50;
const COUNT_MS = 800;

interface StatusFiguresProps {
  engine: WordEngine;
  canvas: HTMLElement;
  hasId: boolean;
}

export function StatusFigures({ engine, canvas, hasId }: StatusFiguresProps) {
  const [pages, setPages] = useState<string>();
  const [chars, setChars] = useState(0);

  useEffect(() => {
    let isStale = true;
    let total = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const updatePages = () => setPages((known) => describePages(canvas) ?? known);
    const schedulePages = () => {
      clearTimeout(timer);
      timer = setTimeout(updatePages, PAGE_DELAY_MS);
    };
    const updateAll = () => {
      // A long document gains pages for a while after it opens, without any event.
      if (!engine.surface || (!isStale && total === engine.getTotalPages())) return;
      total = engine.getTotalPages();
      isStale = engine.snapshot().isOpening === true;
      updatePages();
      // Only the pages near the viewport are drawn, so the text is taken from the document.
      setChars(engine.surface.session.bodyText().replace(/[\s\ufffc]/g, '').length);
    };
    updateAll();
    const counter = setInterval(updateAll, COUNT_MS);
    const stops = [engine.on('change', () => (isStale = true)), engine.on('selectionChange', schedulePages)];
    canvas.addEventListener('scroll', schedulePages, true);
    return () => {
      clearTimeout(timer);
      clearInterval(counter);
      for (const stop of stops) stop();
      canvas.removeEventListener('scroll', schedulePages, true);
    };
  }, [engine, canvas]);

  return pages && <span id={hasId ? 'word-editor-pane-statusbar' : undefined}>{`${pages} · ${chars} 字`}</span>;
}

function describePages(canvas: HTMLElement): string | undefined {
  const pages = [...canvas.querySelectorAll<HTMLElement>('.docx-page[data-page-index]')];
  if (pages.length === 0) return undefined;
  const view = (canvas.querySelector('.docx-editor__scroll-container') ?? canvas).getBoundingClientRect();
  const probe = view.top + Math.min(view.height * 0.3, 200);
  // A probe line in the gap between two pages counts for the lower one.
  const current = pages.find((page) => page.getBoundingClientRect().bottom >= probe);
  return `第 ${Number(current?.dataset.pageIndex ?? 0) + 1} 页，共 ${pages.length} 页`;
}
