// Reads what surrounds the cells. The workbook library drops some of it, and hangs or throws on the rest.
import type { SheetState } from '../model.ts';
import { type WorkbookArchive, isRelationship, readArchiveText, readRelationships } from './archive.ts';
import { isXmlFalse, isXmlTrue, streamXml } from './xml.ts';

const WORKBOOK_PART = 'xl/workbook.xml';

export interface SheetEntry {
  id: number;
  name: string;
  state: SheetState;
  path: string;
  /** The tab holds a chart instead of cells. */
  isChart: boolean;
}

export interface WorkbookOutline {
  /** Worksheets and charts. A tab that holds macros is left out. */
  tabs: SheetEntry[];
  activeTab: SheetEntry | undefined;
  /** The tabs with cells. */
  sheets: SheetEntry[];
  date1904: boolean;
  /** The file holds no calculated results, so the program that opens it has to calculate them. */
  needsCalculation: boolean;
  partPath(kind: 'styles' | 'sharedStrings' | 'theme'): string;
}

export function resolveWorkbookSheets(archive: WorkbookArchive): WorkbookOutline {
  const relationships = readRelationships(archive, WORKBOOK_PART);
  const tabs: (SheetEntry | undefined)[] = [];
  const ids = new Set<number>();
  let activeTab: number | undefined;
  let date1904 = false;
  let needsCalculation = false;
  streamXml(readArchiveText(archive, WORKBOOK_PART) ?? '<workbook/>', {
    open(element, attributes) {
      if (element === 'workbookPr') date1904 ||= isXmlTrue(attributes.date1904);
      if (element === 'calcPr') needsCalculation = isXmlTrue(attributes.fullCalcOnLoad);
      if (element === 'workbookView') activeTab ??= Number(attributes.activeTab) || 0;
      if (element !== 'sheet') return;
      const { name, state } = attributes;
      const part = relationships.find(({ id }) => id === attributes.id);
      const isChart = !!part && isRelationship(part, 'chartsheet');
      if (!name || !part || !(isChart || isRelationship(part, 'worksheet')) || !archive.read(part.target)) {
        tabs.push(undefined);
        return;
      }
      let id = Number(attributes.sheetId) || 1;
      if (ids.has(id) || !Number.isSafeInteger(id)) for (id = 1; ids.has(id);) id++;
      ids.add(id);
      tabs.push({
        id,
        name,
        state: state === 'hidden' || state === 'veryHidden' ? state : 'visible',
        path: part.target,
        isChart,
      });
    },
  });
  const shown = tabs.filter((tab) => tab !== undefined);
  return {
    tabs: shown,
    activeTab: tabs.slice(Math.max(0, activeTab ?? 0)).find(Boolean) ?? shown.at(-1),
    sheets: shown.filter(({ isChart }) => !isChart),
    date1904,
    needsCalculation,
    partPath: (kind) => relationships.find((part) => isRelationship(part, kind))?.target ?? `xl/${kind}.xml`,
  };
}

export interface SheetReferences {
  /** Relationship ids. */
  drawing?: string;
  comments?: string;
  hyperlinks: { ref: string; id: string }[];
  /** Buttons, check boxes and the like, by the id of their shape. */
  controls: Map<string, string>;
  merges: string[];
  autoFilter?: string;
  showGridLines?: boolean;
  /** The rules of each conditional format. */
  rules: { type: string; text: string | undefined }[][];
}

function withoutCells(xml: string): string {
  const opening = /<((?:\w+:)?sheetData)>/.exec(xml);
  const end = opening ? xml.lastIndexOf(`</${opening[1]}>`) : -1;
  return opening && end > 0 ? xml.slice(0, opening.index + opening[0].length) + xml.slice(end) : xml;
}

export function parseSheetReferences(sheetXml: string): SheetReferences {
  const found: SheetReferences = { hyperlinks: [], controls: new Map(), merges: [], rules: [] };
  streamXml(withoutCells(sheetXml), {
    open(name, { id, ref, type = '', text, showGridLines, shapeId }, parents) {
      if (parents.includes('extLst') || parents.includes('customSheetViews')) return;
      if (name === 'drawing') found.drawing = id;
      else if (name === 'legacyDrawing') found.comments = id;
      else if (name === 'hyperlink' && ref && id) found.hyperlinks.push({ ref, id });
      else if (name === 'control' && shapeId && id) found.controls.set(shapeId, id);
      else if (name === 'mergeCell' && ref) found.merges.push(ref);
      else if (name === 'autoFilter') found.autoFilter = ref;
      else if (name === 'sheetView') found.showGridLines ??= !isXmlFalse(showGridLines);
      else if (name === 'conditionalFormatting') found.rules.push([]);
      else if (name === 'cfRule') found.rules.at(-1)?.push({ type, text });
    },
  });
  return found;
}
