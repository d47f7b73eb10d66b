import { contentOf, decodeXmlText, editAll, editChildren, findElement } from '#shared/files/xml-text';
import type { WorkbookChanges } from '#shared/workbook/grid/changes';
import { readArchiveText } from '#shared/workbook/package/archive';
import { RELATIONSHIPS, WORKBOOK_PART, WorkbookPackage } from '../workbook-package.ts';
import { patchSheet } from './patch-sheet.ts';
import { StyleTable } from './style-table.ts';
import { type ColumnRename, followColumnRenames, updateTables } from './table-headers.ts';

const EMPTY_STYLES = '<styleSheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"/>';
const STYLES_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.styles+xml';

/** Writes the changes into the file that they were read from. */
export async function patchWorkbook(source: Uint8Array, changes: WorkbookChanges): Promise<Uint8Array> {
  if (changes.size === 0) return source;
  const file = new WorkbookPackage(source);
  const linked = (kind: string) => file.relationships(WORKBOOK_PART).find(({ type }) => type.endsWith(`/${kind}`));
  const stylesPath = linked('styles')?.target ?? 'xl/styles.xml';
  const table: { styles?: StyleTable } = {};
  const styles = () =>
    (table.styles ??= new StyleTable(findElement(file.read(stylesPath) ?? EMPTY_STYLES, 'styleSheet')!.xml));

  const sheets = file.sheetTargets();
  const renames: ColumnRename[] = [];
  for (const [name, sheetChanges] of changes) {
    const path = sheets.get(name)?.target;
    const xml = path && file.read(path);
    if (!xml) throw new Error(`The workbook has no sheet named ${name}`);
    renames.push(...updateTables(file, path, sheetChanges));
    file.write(path, patchSheet(xml, sheetChanges, styles));
  }
  if (renames.length > 0) {
    for (const path of file.original.names.filter((name) =>
      /^xl\/(?:workbook|(?:worksheets|tables)\/[^/]+)\.xml$/.test(name),
    )) {
      const xml = file.read(path)!;
      const followed = followColumnRenames(xml, renames);
      if (followed !== xml) file.write(path, followed);
    }
  }

  dropChartCaches(file, changes);
  if (table.styles) {
    file.edit(stylesPath, 'styleSheet', () => styles().toXml(), EMPTY_STYLES);
    if (!linked('styles')) {
      file.upsertRelationship(WORKBOOK_PART, { id: 'rIdStyles', type: `${RELATIONSHIPS}/styles`, target: stylesPath });
      file.ensureContentType(stylesPath, STYLES_TYPE);
    }
  }
  if ([...changes.values()].some(({ cells }) => cells.some(({ content }) => content))) {
    // The chain lists the formula cells, and a file whose chain names any other cell needs repair.
    const chain = linked('calcChain');
    if (chain) file.removeLinked(WORKBOOK_PART, chain);
    file.recalculateOnLoad();
  }
  return file.toBytes();
}

const CHART_REFERENCES = ['num', 'str', 'multiLvlStr'].flatMap((kind) => [`c:${kind}Ref`, `${kind}Ref`]);
const CHART_CACHES = CHART_REFERENCES.map((name) => name.replace('Ref', 'Cache'));

/** Charts hold copies of their cells' values, which would hide the new ones. Without them, the cells are read. */
function dropChartCaches(file: WorkbookPackage, changes: WorkbookChanges): void {
  const changed = new Set(
    [...changes].flatMap(([name, { cells }]) => (cells.some(({ content }) => content) ? name : [])),
  );
  if (changed.size === 0) return;
  for (const path of file.original.names.filter((name) => /(?:^|\/)charts\/[^/]+\.xml$/.test(name))) {
    const xml = readArchiveText(file.original, path)!;
    const current = editAll(xml, CHART_REFERENCES, ({ xml: reference }) => {
      const source = decodeXmlText(contentOf(findElement(reference, ['c:f', 'f'])?.xml ?? ''));
      if (!changed.has(sheetOf(source))) return reference;
      return editChildren(reference, { remove: CHART_CACHES });
    });
    if (current !== xml) file.write(path, current);
  }
}

const sheetOf = (reference: string) =>
  reference
    .slice(0, Math.max(0, reference.lastIndexOf('!')))
    .replace(/^\(?'(.*)'$/s, '$1')
    .replaceAll("''", "'");
