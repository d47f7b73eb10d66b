import { readArchiveText } from '#shared/files/office-archive';
import { editChildren, element, findElements } from '#shared/files/xml-text';
import { mediaType } from '#shared/workbook/drawings/artifacts';
import type { KeptSheets, SheetCopy } from '#shared/workbook/grid/protocol';
import { dropChartCaches, followSheets, isChart } from '../chart-references.ts';
import { followCells } from '../drawing-anchors.ts';
import { RELATIONSHIPS, WorkbookPackage } from '../workbook-package.ts';

interface Copying {
  source: WorkbookPackage;
  target: WorkbookPackage;
  sheets: KeptSheets;
  /** The path that each source part was copied to. */
  copied: Map<string, string>;
}

const hasDrawings = ({ original }: WorkbookPackage) =>
  original.names.some((name) => /(?:^|\/)drawings\/[^/]+\.xml$/.test(name));

/** Copies the theme, charts, pictures and shapes of the loaded file into an export, which has none of them. */
export async function preserveWorkbookArtifacts(
  exported: Uint8Array,
  loaded: Uint8Array,
  sheets: KeptSheets,
  copies: SheetCopy[],
): Promise<Uint8Array> {
  const source = new WorkbookPackage(loaded);
  const target = new WorkbookPackage(exported);
  const copying: Copying = { source, target, sheets, copied: new Map() };
  copyTheme(copying);
  if (!hasDrawings(source)) return target.toBytes();
  for (const [name, sheet] of source.sheetTargets()) {
    if (sheet.type.endsWith('/chartsheet')) copyChartSheet(copying, name, sheet);
    else if (sheets.has(name)) copyDrawing(copying, name);
  }
  for (const { original, ...place } of copies) {
    // The charts of a copied sheet show the cells of the copy.
    const places = new Map(sheets).set(original, place);
    copyDrawing({ source, target, sheets: places, copied: new Map() }, original);
  }
  return target.toBytes();
}

/** Charts and shapes take their colours and fonts from it. */
function copyTheme(copying: Copying): void {
  const { source, target } = copying;
  const [theme, standard] = [source, target].map((file) =>
    file.relationships(file.workbookPart).find(({ type }) => type.endsWith('/theme')),
  );
  if (!theme || !source.has(theme.target)) return;
  if (standard) target.removeLinked(target.workbookPart, standard);
  const copy = copyPartTree(copying, theme.target)!;
  target.upsertRelationship(target.workbookPart, { ...theme, id: 'rIdTheme', target: copy });
}

function copyDrawing(copying: Copying, sheet: string): void {
  const { source, target, sheets, copied } = copying;
  const { name, shifts } = sheets.get(sheet)!;
  const sheetPath = target.sheetTargets().get(name)?.target;
  const drawing = source
    .relationships(source.sheetTargets().get(sheet)!.target)
    .find(({ type }) => type.endsWith('/drawing'));
  const copy = sheetPath && drawing && copyPartTree(copying, drawing.target);
  if (!copy) return;
  if (shifts.length > 0) target.write(copy, followCells(readArchiveText(source.original, drawing.target)!, shifts));
  const id = `rIdDrawing${copied.size}`;
  target.upsertRelationship(sheetPath, { id, type: drawing.type, target: copy });
  target.write(sheetPath, insertDrawingElement(target.read(sheetPath)!, id));
}

/** The grid doesn't show a tab that is only a chart. It goes last, so that the other tabs keep their positions. */
function copyChartSheet(copying: Copying, name: string, sheet: { type: string; target: string; state?: string }): void {
  const { target } = copying;
  const copy = copyPartTree(copying, sheet.target);
  if (!copy) return;
  const taken = [...target.sheetTargets().keys()].map((tab) => tab.toLowerCase());
  let free = name;
  for (let number = 2; taken.includes(free.toLowerCase()); number += 1) free = `${name.slice(0, 26)} (${number})`;
  const id = `rIdChartSheet${copying.copied.size}`;
  target.upsertRelationship(target.workbookPart, { id, type: sheet.type, target: copy });
  target.edit(target.workbookPart, 'sheets', (xml) => {
    const sheetId = [...findElements(xml, 'sheet')].length + 1;
    return editChildren(xml, { insert: element('sheet', { name: free, sheetId, state: sheet.state, 'r:id': id }) });
  });
}

function copyPartTree(copying: Copying, path: string): string | undefined {
  const { source, target, copied, sheets } = copying;
  const bytes = source.original.read(path);
  if (copied.has(path) || !bytes) return copied.get(path);
  const copy = uniquePath(target, path);
  const type = source.contentTypeOf(path) ?? (path.endsWith('.xml') ? 'application/xml' : mediaType(path));
  const chart = isChart(path) ? readArchiveText(source.original, path) : undefined;
  const current = chart && followSheets(dropChartCaches(chart, [...sheets.keys()]), sheets);
  target.write(copy, current && current !== chart ? current : bytes);
  target.ensureContentType(copy, type);
  copied.set(path, copy);
  for (const link of source.relationships(path)) {
    const linked = link.isExternal ? link.target : copyPartTree(copying, link.target);
    if (linked) target.upsertRelationship(copy, { ...link, target: linked });
  }
  return copy;
}

function uniquePath(file: WorkbookPackage, path: string): string {
  let free = path;
  for (let number = 2; file.has(free); number += 1) free = path.replace(/(?<!^)\.[^./]*$|$/, `-${number}$&`);
  return free;
}

function insertDrawingElement(sheet: string, id: string): string {
  const drawing = element('drawing', { 'xmlns:r': RELATIONSHIPS, 'r:id': id });
  return sheet.replace(/<extLst|<\/worksheet>/, `${drawing}$&`);
}
