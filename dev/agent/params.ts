/**
 * Reads untyped parameters leniently: unsuitable values become an empty string or the given
 * fallback.
 */
export type Params = Record<string, unknown>;

export function text(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

export function count(value: unknown, fallback: number): number {
  return Number.isInteger(value) && (value as number) >= 0 ? (value as number) : fallback;
}
