export interface CsvTable {
  rows: string[][];
  /** Whether records beyond the limit were dropped. */
  isTruncated: boolean;
  /** The number of records, including dropped ones. */
  totalLines: number;
}

export function isCsvPath(path: string): boolean {
  return /\.csv$/i.test(path.trim());
}

/** A `maxRows` of 0 or less keeps all records. */
export function parseCsvTable(text: string, maxRows = 5000): CsvTable {
  const rows: string[][] = [];
  const [first = '', second = ''] = text.split(/\r\n?|\n/, 2);
  // Where the comma is the decimal sign, spreadsheet programs separate with semicolons. A title line may also have one.
  const isSeparated = first.includes(';') && !first.replaceAll(/\d,\d/g, '').includes(',') && second.includes(';');
  const separator = isSeparated ? ';' : ',';
  const fieldEnd = separator === ';' ? /[;\r\n]|$/g : /[,\r\n]|$/g;
  let totalLines = 0;
  let at = text.startsWith('\uFEFF') ? 1 : 0;

  function readQuoted(): string {
    const start = at + 1;
    let end = text.indexOf('"', start);
    while (end >= 0 && text[end + 1] === '"') end = text.indexOf('"', end + 2);
    at = end < 0 ? text.length : end + 1;
    return text.slice(start, end < 0 ? undefined : end).replaceAll('""', '"');
  }

  function readField(): string {
    const quoted = text[at] === '"' ? readQuoted() : '';
    const start = (fieldEnd.lastIndex = at);
    at = fieldEnd.exec(text)!.index;
    return quoted + text.slice(start, at);
  }

  while (at < text.length) {
    const record = [readField()];
    while (text[at] === separator) {
      at += 1;
      record.push(readField());
    }
    at += text.startsWith('\r\n', at) ? 2 : 1;
    totalLines += 1;
    if (maxRows <= 0 || rows.length < maxRows) rows.push(record);
  }
  return { rows, isTruncated: totalLines > rows.length, totalLines };
}
