/**
 * Checks untrusted edit operations before they are handed to the office script. The list must be a
 * non-empty array within the limit; then each operation is tested for its common fields and for
 * those its kind requires.
 */
const MAX_OPERATIONS = 5000;

const isTextUpTo = (value: unknown, length: number) => typeof value === 'string' && value.length <= length;
const isIntegerFrom = (value: unknown, least: number) => Number.isInteger(value) && (value as number) >= least;

/** Returns the first problem as a message for the user, or null. */
export function validateOperations(operations: unknown): string | null {
  if (!Array.isArray(operations) || operations.length === 0) return '没有可应用的改动';
  if (operations.length > MAX_OPERATIONS) return '改动数量过多';
  // The first problem in list order wins: `[valid, null]` maps to `[undefined, '改动格式错误']` and
  // yields the second.
  return operations.map(problemOf).find(Boolean) ?? null;
}

function problemOf(operation: unknown): string | undefined {
  if (typeof operation !== 'object' || operation === null) return '改动格式错误';
  const { slideIndex, sourceId, kind, text, fill, row, col, left, top, width, rotate } = operation as Record<
    string,
    unknown
  >;
  if (!isIntegerFrom(slideIndex, 0)) return '页码无效';
  if (typeof sourceId !== 'string' || !sourceId.trim()) return '元素 ID 无效';
  if (typeof kind !== 'string') return '改动类型无效';
  if (kind === 'text' && !isTextUpTo(text, 2_000_000)) return '文字内容无效';
  // `Number.isFinite` doesn't convert, so the string `'1'` fails just as `NaN` does.
  if (kind === 'geometry' && ![left, top, width, rotate].every(Number.isFinite)) return '位置尺寸无效';
  if (kind === 'fill' && !isTextUpTo(fill, 32)) return '填充色无效';
  // Kinds not named here pass with only the common checks. Cells count from 1, slides from 0.
  if (kind !== 'table-cell') return undefined;
  if (!isIntegerFrom(row, 1) || !isIntegerFrom(col, 1)) return '表格坐标无效';
  return isTextUpTo(text, 500_000) ? undefined : '表格文字无效';
}
