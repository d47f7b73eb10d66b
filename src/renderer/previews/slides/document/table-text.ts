import type { SlideData } from '@aiden0z/pptx-renderer';

const DIRECTIONS = new Map([
  ['vert', 'vertical-rl'],
  ['eaVert', 'vertical-rl'],
  ['wordArtVert', 'vertical-lr'],
  ['wordArtVertRtl', 'vertical-rl'],
  ['mongolianVert', 'vertical-lr'],
  ['vert270', 'sideways-lr'],
]);

/** The renderer draws the text of all cells flat. The style sheet fits the lines of the turned ones. */
export function turnCellTexts(slide: HTMLElement, { nodes }: SlideData): void {
  // The slide's own shapes come after those of its layout.
  const drawings = Array.from(slide.children).slice(-nodes.length);
  for (const [index, node] of nodes.entries()) {
    if (node.nodeType !== 'table') continue;
    const cells = node.rows.flatMap((row, top) =>
      row.cells.filter(({ hMerge, vMerge }) => !hMerge && !vMerge).map((cell) => ({ ...cell, top })),
    );
    for (const [at, drawn] of drawings[index]!.querySelectorAll('td').entries()) {
      const { top, rowSpan, properties } = cells[at]!;
      const direction = DIRECTIONS.get(properties?.attr('vert') ?? '');
      if (!direction) continue;
      const rows = node.rows.slice(top, top + rowSpan);
      drawn.style.writingMode = direction;
      drawn.style.setProperty('--cell-height', `${rows.reduce((sum, { height }) => sum + height, 0)}px`);
    }
  }
}
