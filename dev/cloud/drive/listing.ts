/*
 * Answers listing requests: the filter expression is parsed into clauses, the children of one
 * folder are matched against all of them, then sorted, cut to a page and described in the caller's
 * dialect. Parsing is strict and refuses what it doesn't know, while sorting skips unknown terms.
 */
import type { Dialect } from '../../dialect.ts';
import { invalid } from './errors.ts';
import { type DriveEntry, isFolder, type UserDrive } from './user-drive.ts';

/**
 * Inside the quotes a backslash takes the next character with it, so an escaped quote doesn't end
 * the literal.
 */
const LITERAL = String.raw`'(?:[^'\\]|\\.)*'`;
const CLAUSE = String.raw`(?:recycled=false|(parentFolder|mimeType|fileName)(=| contains | in )(${LITERAL}|\(${LITERAL}(?:,${LITERAL})*\)))`;
const MAX_PAGE_SIZE = 1000;

interface Clause {
  field: 'parentFolder' | 'mimeType' | 'fileName';
  contains: boolean;
  values: string[];
}

/** Throws on anything outside the grammar, such as a quote that the client didn't escape. */
function parseExpression(expression: string): Clause[] {
  // The whole text is checked first, because matchAll below would silently skip whatever doesn't
  // fit. An empty expression fails here as well.
  if (!new RegExp(`^${CLAUSE}(?: and ${CLAUSE})*$`, 's').test(expression)) throw invalid();
  return [...expression.matchAll(new RegExp(CLAUSE, 'gs'))].flatMap(([, field, operator, operand = '']) => {
    const literals = operand.match(new RegExp(LITERAL, 'gs')) ?? [];
    const values = literals.map((literal) => literal.slice(1, -1).replaceAll(/\\(.)/gs, '$1'));
    // recycled=false captures no field and yields no clause.
    return field ? [{ field: field as Clause['field'], contains: operator === ' contains ', values }] : [];
  });
}

function matches(entry: DriveEntry, { field, contains, values }: Clause): boolean {
  const actual = field === 'parentFolder' ? entry.parent : entry[field];
  // One matching value is enough. Only "contains" ignores case; "=" and "in" both compare exactly.
  return values.some((value) => (contains ? actual.toLowerCase().includes(value.toLowerCase()) : actual === value));
}

/** Takes terms such as "folder,editedTime desc". Unknown ones are ignored. */
function ordering(orderBy: string): (a: DriveEntry, b: DriveEntry) => number {
  const terms = orderBy.split(',').map((term) => term.trim().split(/\s+/));
  return (a, b) => {
    for (const [field, direction] of terms) {
      let difference = 0;
      // Reversed operands put folders first in ascending order: a folder against a file gives 0 -
      // 1 = -1.
      if (field === 'folder') difference = Number(isFolder(b)) - Number(isFolder(a));
      else if (field === 'fileName') difference = a.fileName.localeCompare(b.fileName);
      else if (field === 'editedTime') difference = a.editedAt - b.editedAt;
      else if (field === 'size') difference = a.size - b.size;
      if (difference) return direction === 'desc' ? -difference : difference;
    }
    return 0;
  };
}

export function describeEntry(entry: DriveEntry, dialect: Dialect): object {
  const { id, fileName, mimeType, size, parent, editedAt } = entry;
  if (dialect === 'alternate') {
    const sizeOfFile = isFolder(entry) ? undefined : String(size);
    // Whole seconds here, an ISO string in the usual dialect. A folder's size is undefined, so
    // JSON leaves it out.
    return { editedTime: Math.floor(editedAt / 1000), size: sizeOfFile, fileName, mimeType, id };
  }
  return { id, fileName, mimeType, size, parentFolder: [parent], editedTime: new Date(editedAt).toISOString() };
}

export function listPage(drive: UserDrive, query: URLSearchParams, dialect: Dialect): object {
  const clauses = parseExpression(query.get('queryParam') ?? '');
  const folderId = clauses.find(({ field }) => field === 'parentFolder')?.values[0];
  if (folderId === undefined) throw invalid();
  const entries = drive
    .children(folderId)
    .filter((entry) => clauses.every((clause) => matches(entry, clause)))
    .sort(ordering(query.get('orderBy') ?? ''));
  // The cursor is an offset into the sorted matches. With 260 matches, cursor 200 and size 100,
  // the page holds 60 and has no next cursor. A missing or zero page size means 100.
  const start = Number(query.get('cursor')) || 0;
  const end = start + Math.min(Number(query.get('pageSize')) || 100, MAX_PAGE_SIZE);
  return {
    files: entries.slice(start, end).map((entry) => describeEntry(entry, dialect)),
    nextCursor: end < entries.length ? String(end) : undefined,
  };
}
