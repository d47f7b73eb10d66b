/*
 * Floats a strip of text formats next to the editor's open context menu. The strip is rendered
 * into the document body, so what ties it to the menu is a loop that reads the menu's rectangle in
 * each animation frame and hands it to `place`. That function picks a side for the strip and, if a
 * colour palette is open in it, for the palette too. Both are then positioned by `moveTo`, which
 * keeps them inside the window sideways.
 */
import { DocxEditor } from '@docx-editor.dev/react';
import { useEffect, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { pageZoom } from '../../../ui/page-zoom.ts';

const { Toolbar } = DocxEditor;
const GAP = 10;
const MARGIN = 8;
const PALETTE_GAP = 6;

/** The text formats above the editor's context menu. Mount it while that menu is open. */
export function FormatBar({ canvas, isDark }: { canvas: HTMLElement; isDark: boolean }) {
  const ref = useRef<HTMLElement>(null);

  // A layout effect, so that the bar has its first position before the browser paints it.
  useLayoutEffect(() => {
    let frame = 0;
    const follow = () => {
      const menu = canvas.querySelector('.docx-contextmenu');
      if (menu) place(ref.current!, menu.getBoundingClientRect());
      frame = requestAnimationFrame(follow);
    };
    follow();
    return () => cancelAnimationFrame(frame);
  }, [canvas]);

  useEffect(() => {
    // The menu closes on any press outside it, which would remove the bar before the click.
    const keepMenu = (event: Event) => ref.current?.contains(event.target as Node) && event.stopPropagation();
    addEventListener('pointerdown', keepMenu, true);
    return () => removeEventListener('pointerdown', keepMenu, true);
  }, []);

  return createPortal(
    <section
      ref={ref}
      id="word-editor-context-format-bar"
      className={`docx-editor word-editor-format-bar ${isDark ? 'dark' : ''}`}
      aria-label="快捷格式"
    >
      <Toolbar preset={false} overflow={false}>
        <Toolbar.Bold />
        <Toolbar.Italic />
        <Toolbar.Underline />
        <Toolbar.Strike />
        <Toolbar.FontColor />
        <Toolbar.Highlight />
        <Toolbar.Button slot="format.painter" />
        <Toolbar.ClearFormatting />
      </Toolbar>
    </section>,
    document.body,
  );
}

function place(bar: HTMLElement, menu: DOMRect): void {
  const { width, height } = bar.getBoundingClientRect();
  // With a bar 40 high, a menu at 58 leaves just the margin of 8 above it (58 - 10 - 40), so the
  // bar goes above. At 57 it goes below, or beside the menu if the window ends too soon.
  const isAbove = menu.top - GAP - height >= MARGIN;
  const isBeside = !isAbove && menu.bottom + GAP + height > innerHeight - MARGIN;
  const top = isAbove ? menu.top - GAP - height : isBeside ? menu.top : menu.bottom + GAP;
  const leftOfMenu = menu.left - GAP - width;
  moveTo(bar, !isBeside ? menu.left : leftOfMenu >= MARGIN ? leftOfMenu : menu.right + GAP, top, width);

  const palette = bar.querySelector<HTMLElement>('.docx-toolbar__swatch-popup');
  const button = palette?.parentElement;
  if (!palette || !button) return;
  if (button.dataset.slot === 'text.color') palette.id = 'word-editor-cf-colors';
  // The editor writes "着色 1, 80% 较浅".
  for (const shade of palette.querySelectorAll<HTMLElement>('[title*=", "]')) {
    // This runs in each frame, but a rewritten title no longer matches the selector, so later
    // frames pass it over.
    shade.title = shade.ariaLabel = shade.title.replace(', ', '，');
  }
  const size = palette.getBoundingClientRect();
  const [above, below] = [top - PALETTE_GAP - size.height, top + height + PALETTE_GAP];
  // It opens away from the menu, unless the window has no room there.
  const opensAbove = isAbove ? above >= MARGIN : below + size.height > innerHeight - MARGIN;
  moveTo(palette, button.getBoundingClientRect().left, opensAbove ? above : below, size.width);
}

function moveTo({ style }: HTMLElement, left: number, top: number, width: number): void {
  // The rectangles are divided by the zoom before they become styles: at 1.25, a left of 250 is
  // written as 200px. The outer `Math.max` lets the left margin win if the element is wider than
  // the window.
  const zoom = pageZoom();
  style.left = `${Math.max(MARGIN, Math.min(left, innerWidth - width - MARGIN)) / zoom}px`;
  style.top = `${top / zoom}px`;
}
