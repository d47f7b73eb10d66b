// Reads what surrounds the cells.
import {
  type OfficeArchive,
  findMainPart,
  isRelationship,
  readArchiveText,
  readRelationships,
} from '../../files/office-archive.ts';
import { type XmlAttributes, isXmlFalse, isXmlTrue, streamXml } from '../../files/xml-stream.ts';
import { MAX_COLUMNS } from '../address.ts';
import type { ConditionalRule, DefinedName, SheetState } from '../model.ts';
import { hasCurrentResults } from './current-results.ts';
import { readColor } from './styles.ts';

export const findWorkbookPart = (archive: OfficeArchive) => findMainPart(archive) ?? 'xl/workbook.xml';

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
  names: DefinedName[];
  date1904: boolean;
  /** Whether the file asks the program that opens it to calculate it anew. */
  asksForCalculation: boolean;
  /** Whether the formulas' results may be missing or old. */
  needsCalculation: boolean;
  iterates: boolean;
  /** The parts with copies of cells from other workbooks. Formulas name the first one "[1]". */
  links: string[];
  partPath(kind: 'styles' | 'sharedStrings' | 'theme'): string;
}

/** The version of Excel's calculation since 2019. Excel calculates a file from an earlier one anew. */
const CURRENT_CALCULATION = 191_029;

export function resolveWorkbookSheets(archive: OfficeArchive): WorkbookOutline {
  const workbookPart = findWorkbookPart(archive);
  const relationships = readRelationships(archive, workbookPart);
  const tabs: (SheetEntry | undefined)[] = [];
  const ids = new Set<number>();
  let activeTab: number | undefined;
  let date1904 = false;
  // Programs that calculate write this element.
  let calculation: XmlAttributes = { calcId: '0' };
  const links: string[] = [];
  const names: { name: string; formula: string; tab: string | undefined }[] = [];
  streamXml(readArchiveText(archive, workbookPart) ?? '<workbook/>', {
    open(element, attributes) {
      if (element === 'workbookPr') date1904 ||= isXmlTrue(attributes.date1904);
      if (element === 'calcPr') calculation = attributes;
      if (element === 'externalReference')
        links.push(relationships.find(({ id }) => id === attributes.id)?.target ?? '');
      if (element === 'definedName')
        names.push({ name: attributes.name ?? '', formula: '', tab: attributes.localSheetId });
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
    close(element, text) {
      if (element === 'definedName') names.at(-1)!.formula = text;
    },
  });
  const shown = tabs.filter((tab) => tab !== undefined);
  // Excel keeps the order of its calculation in the file. Scripts drop it, and leave the results as they were.
  const isCalculated = relationships.some((part) => isRelationship(part, 'calcChain'));
  const isFromEarlier = Number(calculation.calcId) < CURRENT_CALCULATION;
  const isMarked = hasCurrentResults(archive);
  const asksForCalculation = !isMarked && isXmlTrue(calculation.fullCalcOnLoad);
  return {
    tabs: shown,
    activeTab: tabs.slice(Math.max(0, activeTab ?? 0)).find(Boolean) ?? shown.at(-1),
    sheets: shown.filter(({ isChart }) => !isChart),
    names: names.map(({ tab, ...name }) => ({ ...name, scope: tab && (tabs[Number(tab)]?.name ?? '') })),
    date1904,
    asksForCalculation,
    needsCalculation: asksForCalculation || (isFromEarlier && !isCalculated && !isMarked),
    iterates: isXmlTrue(calculation.iterate),
    links,
    partPath: (kind) => relationships.find((part) => isRelationship(part, kind))?.target ?? `xl/${kind}.xml`,
  };
}

/** A rule whose style is still a number in the workbook's list. */
type OutlineRule = Omit<ConditionalRule, 'style'> & { styleIndex: number | undefined };

export interface SheetOutline {
  /** Relationship ids. */
  drawing?: string;
  comments?: string;
  hyperlinks: { ref: string; id: string }[];
  /** Buttons, check boxes and the like, by the id of their shape. */
  controls: Map<string, string>;
  merges: string[];
  autoFilter?: string;
  isFiltered?: boolean;
  showGridLines?: boolean;
  /** In points and characters. */
  defaultRowHeight?: number;
  defaultColumnWidth?: number;
  columns: { min: number; max: number; width: number; hidden: boolean; format: number }[];
  conditionalFormats: { ref: string; rules: OutlineRule[] }[];
}

/** The width of a listed column that has none, in characters. */
const COLUMN_WIDTH = 9;

/** Separates the cells, which are most of a large sheet, from the rest. */
export function splitSheet(xml: string): { cells: string; rest: string } {
  const opening = /<((?:\w+:)?sheetData)(?:\s[^<>]*)?>/.exec(xml);
  const start = opening ? opening.index + opening[0].length : 0;
  const end = opening ? xml.lastIndexOf(`</${opening[1]}>`) : 0;
  return end > start
    ? { cells: xml.slice(start, end), rest: xml.slice(0, start) + xml.slice(end) }
    : { cells: '', rest: xml };
}

/** Takes a sheet without its cells. */
export function parseSheetOutline(xml: string): SheetOutline {
  const found: SheetOutline = {
    hyperlinks: [],
    controls: new Map(),
    merges: [],
    columns: [],
    conditionalFormats: [],
  };
  const lastRule = () => found.conditionalFormats.at(-1)?.rules.at(-1);
  streamXml(xml, {
    open(name, attributes, parents) {
      if (parents.includes('extLst') || parents.includes('customSheetViews')) return;
      const { id, ref } = attributes;
      if (name === 'drawing') found.drawing = id;
      else if (name === 'legacyDrawing') found.comments = id;
      else if (name === 'hyperlink' && ref && id) found.hyperlinks.push({ ref, id });
      else if (name === 'control' && attributes.shapeId && id) found.controls.set(attributes.shapeId, id);
      else if (name === 'mergeCell' && ref) found.merges.push(ref);
      else if (name === 'autoFilter') found.autoFilter = ref;
      else if (name === 'filterColumn') found.isFiltered = true;
      else if (name === 'sheetView') found.showGridLines ??= !isXmlFalse(attributes.showGridLines);
      else if (name === 'sheetFormatPr') {
        found.defaultRowHeight = Number(attributes.defaultRowHeight) || undefined;
        found.defaultColumnWidth = Number(attributes.defaultColWidth) || undefined;
      } else if (name === 'col') found.columns.push(readColumn(attributes));
      else if (name === 'conditionalFormatting')
        found.conditionalFormats.push({ ref: attributes.sqref ?? '', rules: [] });
      else if (name === 'cfRule') found.conditionalFormats.at(-1)?.rules.push(readRule(attributes));
      else if (name === 'cfvo') lastRule()?.cfvo.push({ type: attributes.type, value: Number(attributes.val) });
      else if (name === 'color') lastRule()?.colors.push(readColor(attributes));
    },
    close(name, text) {
      if (name === 'formula') lastRule()?.formulae.push(text);
    },
  });
  return found;
}

function readColumn({ min, max, width, hidden, style }: XmlAttributes): SheetOutline['columns'][number] {
  return {
    min: Number(min),
    max: Math.min(Number(max), MAX_COLUMNS),
    width: Number(width ?? COLUMN_WIDTH),
    hidden: isXmlTrue(hidden),
    format: Number(style ?? 0),
  };
}

function readRule({ type = '', operator, text, priority, dxfId }: XmlAttributes): OutlineRule {
  return {
    type,
    operator,
    text,
    priority: Number(priority ?? 0),
    styleIndex: dxfId ? Number(dxfId) : undefined,
    formulae: [],
    colors: [],
    cfvo: [],
  };
}
