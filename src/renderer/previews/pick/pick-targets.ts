/*
 * Tells the element picker what can be picked in a Word document, a sheet grid and a PDF, and what
 * a pick records. The first two are matched by a selector and read their fields from the DOM
 * element. The PDF handlers are built for one pane and look for the text line under the pointer
 * instead. Picking and hovering share that lookup, so the outlined line is the one that gets
 * picked.
 */
import { pageZoom } from '../../ui/page-zoom.ts';
import { pdfTextHitTests } from '../pdf/text-lines.ts';
import { type PickTargets, rectWithin } from './dom-element-pick.ts';
import { a1CellLabel, collapsedText, positionAmongSameTag } from './labels.ts';

const DOCX_PICK_SELECTOR = 'section.docx :is(p, td, img)';

export const DOCX_PICK_TARGETS: PickTargets = {
  targetSelector: DOCX_PICK_SELECTOR,
  buildFields: (element) => ({ 类型: element.tagName.toLowerCase(), 序号: positionAmongSameTag(element) }),
};

export const CELL_PICK_TARGETS: PickTargets = {
  targetSelector: '[role="gridcell"]',
  buildLabel: collapsedText,
  buildFields(cell) {
    // A cell without a usable ARIA index gives 0 here. The label raises it to 1, while 行 and 列
    // keep the 0.
    const row = Number(cell.ariaRowIndex) || 0;
    const column = Number(cell.ariaColIndex) || 0;
    const sheet = cell.closest('[role="grid"]')?.ariaLabel ?? '';
    return { 工作表: sheet, 单元格: a1CellLabel(row, column), 行: row, 列: column };
  },
};

export interface PickContext {
  tabId: string;
  path?: string;
  getDocVersion(): number;
  getContainer(): HTMLElement | null;
}

const REF_TEXT_LENGTH = 24;

/** Picks lines of text on the pages of a PDF. */
export function createPdfPickHandlers({ tabId, path, getDocVersion, getContainer }: PickContext): PickTargets {
  return {
    resolveAt(event) {
      const hit = lineUnderPointer(event);
      if (!hit) return undefined;
      // Joins all digits of the canvas label, so a label like "Page 12" gives 12. Without a label
      // or digits the page is 0.
      const page = Number(hit.canvas.ariaLabel?.replace(/\D/g, '') ?? 0);
      const docVersion = getDocVersion();
      return {
        surfaceKind: 'pdf',
        tabId,
        ref: `docv${docVersion}:p${page}:${hit.line.text.slice(0, REF_TEXT_LENGTH)}`,
        capturedAt: Date.now(),
        source: path,
        label: hit.line.text,
        docVersion,
        fields: { 页: page },
      };
    },
    hoverRect(event) {
      const hit = lineUnderPointer(event);
      const container = getContainer();
      // A canvas outside this pane's container gets no outline, since the rectangle is measured
      // from that container.
      if (!hit || !container?.contains(hit.canvas)) return undefined;
      const { x, y } = rectWithin(hit.canvas, container);
      return { x: x + hit.line.x, y: y + hit.line.y, w: hit.line.w, h: hit.line.h };
    },
  };
}

function lineUnderPointer({ target, clientX, clientY }: MouseEvent) {
  // The text layer covers the canvas.
  const canvas = [target, ...document.elementsFromPoint(clientX, clientY)].find(
    (element) => element instanceof HTMLCanvasElement,
  );
  if (!canvas) return undefined;
  const { left, top } = canvas.getBoundingClientRect();
  // The hit test takes offsets from the canvas corner without the page zoom: 150 pixels at a zoom
  // of 1.5 become 100.
  const line = pdfTextHitTests.get(canvas)?.((clientX - left) / pageZoom(), (clientY - top) / pageZoom());
  return line && { canvas, line };
}
