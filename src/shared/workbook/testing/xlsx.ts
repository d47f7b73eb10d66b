// Builds small workbooks from XML, including the odd ones that no library would write.
import { strToU8, zipSync } from 'fflate';
import { columnLabel } from '../address.ts';

const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/** A text that starts with "=" is a formula without a result, and one that starts with "<" is a whole cell. */
type Cell = number | string | null;

interface Sheet {
  name?: string;
  state?: string;
  rows?: Cell[][];
  /** The numbers of the hidden rows. */
  hidden?: number[];
  /** XML before and after the cells. */
  head?: string;
  tail?: string;
  comments?: string;
  /** Chart parts, placed below each other from cell D2. */
  charts?: string[];
  /** Makes it a tab that holds only its chart. */
  isChart?: boolean;
}

interface Options {
  /** The content of the styles part. */
  styles?: string;
  /** XML before the list of sheets. */
  head?: string;
  /** Adds or replaces parts. */
  parts?: Record<string, string | Uint8Array>;
}

const escape = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');

export function relationshipsOf(entries: [kind: string, target: string][]): string {
  const list = entries.map(
    ([kind, target], index) =>
      `<Relationship Id="r${index}" Type="${RELATIONSHIPS}/${kind}" Target="${target}"${kind === 'hyperlink' ? ' TargetMode="External"' : ''}/>`,
  );
  return `<Relationships>${list.join('')}</Relationships>`;
}

function cellXml(cell: Cell, address: string): string {
  if (cell === null) return '';
  if (typeof cell === 'number') return `<c r="${address}"><v>${cell}</v></c>`;
  if (cell.startsWith('<')) return cell.replace('<c', `<c r="${address}"`);
  if (cell.startsWith('=')) return `<c r="${address}"><f>${escape(cell.slice(1))}</f></c>`;
  return `<c r="${address}" t="inlineStr"><is><t>${escape(cell)}</t></is></c>`;
}

export function chartOf(kind: string, title: string, series: string, settings = ''): string {
  const heading = `<c:title><c:tx><c:rich><a:t>${title}</a:t></c:rich></c:tx></c:title>`;
  return `<c:chartSpace><c:chart>${heading}<c:plotArea><c:${kind}>${series}${settings}</c:${kind}></c:plotArea></c:chart></c:chartSpace>`;
}

export function seriesOf(name: string, categories: string, values: string): string {
  return `<c:ser><c:tx><c:f>${name}</c:f></c:tx><c:cat><c:f>${categories}</c:f></c:cat><c:val><c:f>${values}</c:f></c:val></c:ser>`;
}

export function xlsxOf(sheets: Sheet[], { styles = '', head = '', parts = {} }: Options = {}): Uint8Array<ArrayBuffer> {
  const tabs = sheets.map(
    ({ name, state = 'visible' }, id) =>
      `<sheet name="${name ?? `S${id + 1}`}" state="${state}" sheetId="${id + 1}" r:id="r${id}"/>`,
  );
  const files: NonNullable<Options['parts']> = {
    'xl/workbook.xml': `<workbook>${head}<sheets>${tabs.join('')}</sheets>${head.includes('<calcPr') ? '' : '<calcPr/>'}</workbook>`,
    'xl/_rels/workbook.xml.rels': relationshipsOf(
      sheets.map(({ isChart }, id) => [isChart ? 'chartsheet' : 'worksheet', `worksheets/sheet${id}.xml`]),
    ),
    'xl/styles.xml': `<styleSheet>${styles}</styleSheet>`,
  };
  for (const [id, { rows = [], hidden = [], charts = [], ...sheet }] of sheets.entries()) {
    const data = rows.map(
      (cells, y) =>
        `<row r="${y + 1}"${hidden.includes(y + 1) ? ' hidden="1"' : ''}>${cells.map((cell, x) => cellXml(cell, columnLabel(x + 1) + (y + 1))).join('')}</row>`,
    );
    files[`xl/worksheets/sheet${id}.xml`] =
      `<worksheet>${sheet.head ?? ''}<sheetData>${data.join('')}</sheetData>${sheet.tail ?? ''}</worksheet>`;
    if (!sheet.comments && !charts.length) continue;
    files[`xl/worksheets/_rels/sheet${id}.xml.rels`] = relationshipsOf([
      ['comments', `/xl/comments/${id}.xml`],
      ['drawing', `../drawings/${id}.xml`],
    ]);
    files[`xl/comments/${id}.xml`] = sheet.comments ?? '';
    const anchors = charts.map(
      (_, index) =>
        `<oneCellAnchor><from><col>3</col><row>${1 + 11 * index}</row></from><ext cx="2857500" cy="1905000"/><c:chart r:id="r${index}"/></oneCellAnchor>`,
    );
    files[`xl/drawings/${id}.xml`] = `<wsDr>${anchors.join('')}</wsDr>`;
    files[`xl/drawings/_rels/${id}.xml.rels`] = relationshipsOf(
      charts.map((_, index) => ['chart', `../charts/${id}-${index}.xml`]),
    );
    for (const [index, chart] of charts.entries()) files[`xl/charts/${id}-${index}.xml`] = chart;
  }
  const entries = Object.entries({ ...files, ...parts });
  return zipSync(
    Object.fromEntries(entries.map(([path, part]) => [path, typeof part === 'string' ? strToU8(part) : part])),
  );
}
