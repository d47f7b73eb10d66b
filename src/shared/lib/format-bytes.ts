/**
 * Divides a byte count by 1024 until it fits a unit or the units run out.
 */
const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];

/** Formats a size, e.g. "1.5 KB". */
export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B';
  let value = bytes;
  let unit = 0;
  // 1536 is divided once and gives 1.5; 1024 ** 5 stops at TB with 1024 left.
  for (; value >= 1024 && unit < UNITS.length - 1; unit += 1) value /= 1024;
  return `${value.toFixed(unit === 0 ? 0 : 1)} ${UNITS[unit]}`;
}
