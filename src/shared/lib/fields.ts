/** Reads records that others have written: any field may be missing or of another kind. */
export type Fields = Record<string, unknown>;

export function isFields(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function fieldsOf(value: unknown): Fields {
  return isFields(value) ? value : {};
}

/** The records of a list; nothing for anything else. */
export function itemsOf(value: unknown): Fields[] {
  return Array.isArray(value) ? value.filter(isFields) : [];
}

/** The trimmed text, or nothing when there is none. */
export function textOf(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined;
}

/** The first of the values that is a text with content. */
export function firstText(...values: unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === 'string' && value !== '');
}

/** A text that some writers give as a number. */
export function idOf(value: unknown): string | undefined {
  return textOf(typeof value === 'number' ? String(value) : value);
}

export function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.flatMap((item) => idOf(item) ?? []) : [];
}
