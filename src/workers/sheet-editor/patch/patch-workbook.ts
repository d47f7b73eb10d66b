import { readArchiveText } from '#shared/files/office-archive';
import { attributeOf, contentOf, decodeXmlText, findElement, findElements } from '#shared/files/xml-text';
import type { SheetChanges, WorkbookChanges } from '#shared/workbook/grid/changes';
import { namedRangesOf } from '../array-formulas.ts';
import { dropChartCaches, isChart } from '../chart-references.ts';
import { markOfGrowingFormulas } from '../growing-formulas.ts';
import { RELATIONSHIPS, WorkbookPackage } from '../workbook-package.ts';
import { patchSheet } from './patch-sheet.ts';
import { StyleTable } from './style-table.ts';
import { type ColumnRename, followColumnRenames, updateTables } from './table-headers.ts';

const EMPTY_STYLES = '<styleSheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"/>';
const FORMULA_PARTS = /^xl\/(?:worksheets|tables)\/[^/]+\.xml$/;
const PROPERTIES = 'docProps/core.xml';
const STYLES_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.styles+xml';

/** Writes the changes into the file that they were read from. */
export async function patchWorkbook(source: Uint8Array, changes: WorkbookChanges): Promise<Uint8Array> {
  if (changes.size === 0) return source;
  const file = new WorkbookPackage(source);
  const linked = (kind: string) => file.relationships(file.workbookPart).find(({ type }) => type.endsWith(`/${kind}`));
  const stylesPath = linked('styles')?.target ?? 'xl/styles.xml';
  const table: { styles?: StyleTable } = {};
  const styles = () =>
    (table.styles ??= new StyleTable(findElement(file.read(stylesPath) ?? EMPTY_STYLES, 'styleSheet')!.xml));

  let mark: number | undefined;
  const growingMark = () => (mark ??= markOfGrowingFormulas(file));
  const names = [...findElements(file.read(file.workbookPart)!, 'definedName')];
  const ranges = namedRangesOf(
    names.map(({ xml }) => ({ name: attributeOf(xml, 'name') ?? '', formula: decodeXmlText(contentOf(xml)) })),
  );
  const sheets = file.sheetTargets();
  const renames: ColumnRename[] = [];
  for (const [name, sheetChanges] of changes) {
    const path = sheets.get(name)?.target;
    const xml = path && file.read(path);
    if (!xml) throw new Error(`The workbook has no sheet named ${name}`);
    renames.push(...updateTables(file, path, sheetChanges));
    file.write(path, patchSheet(xml, sheetChanges, { styles, ranges, growingMark }));
  }
  if (renames.length > 0) updateFormulas(file, renames);
  if (table.styles) {
    file.edit(stylesPath, 'styleSheet', () => styles().toXml(), EMPTY_STYLES);
    if (!linked('styles')) {
      file.upsertRelationship(file.workbookPart, {
        id: 'rIdStyles',
        type: `${RELATIONSHIPS}/styles`,
        target: stylesPath,
      });
      file.ensureContentType(stylesPath, STYLES_TYPE);
    }
  }
  const hasNewValues = ({ cells }: SheetChanges) => cells.some(({ content }) => content);
  const sheetsWithNewValues = [...changes.keys()].filter((name) => hasNewValues(changes.get(name)!));
  if (sheetsWithNewValues.length > 0) {
    updateCharts(file, sheetsWithNewValues);
    // The chain lists the formula cells, and a file whose chain names any other cell needs repair.
    const chain = linked('calcChain');
    if (chain) file.removeLinked(file.workbookPart, chain);
    file.recalculateOnLoad();
  }
  // Some programs only know the usual prefixes here.
  const properties = readArchiveText(file.original, PROPERTIES);
  // It tells for which day results such as that of TODAY() hold.
  const savedAt = `${new Date().toISOString().slice(0, 19)}Z`;
  if (properties) file.write(PROPERTIES, properties.replace(/(?<=<dcterms:modified[^<>]*(?<!\/)>)[^<]*/, savedAt));
  return file.toBytes();
}

function updateFormulas(file: WorkbookPackage, renames: ColumnRename[]): void {
  const parts = file.original.names.filter((name) => FORMULA_PARTS.test(name));
  for (const path of [file.workbookPart, ...parts]) {
    const xml = file.read(path)!;
    const followed = followColumnRenames(xml, renames);
    if (followed !== xml) file.write(path, followed);
  }
}

function updateCharts(file: WorkbookPackage, sheets: string[]): void {
  for (const path of file.original.names.filter(isChart)) {
    const chart = readArchiveText(file.original, path)!;
    const current = dropChartCaches(chart, sheets);
    if (current !== chart) file.write(path, current);
  }
}
