/** An untrusted record: any field may be missing or have an unexpected type. */
export type Fields = Record<string, unknown>;

/** For a reader of stored records: it doesn't compile if it forgets a field, even an optional one. */
export type EveryField<T> = { [K in keyof Required<T>]: T[K] };

export function isFields(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function fieldsOf(value: unknown): Fields {
  return isFields(value) ? value : {};
}

/** Returns the records in an array, or an empty array for any other value. */
export function itemsOf(value: unknown): Fields[] {
  return Array.isArray(value) ? value.filter(isFields) : [];
}

/** For a peer that sends a missing value as null. */
export function withoutNulls(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null));
}

/** Removes the members that are undefined, so that spreading the record overwrites nothing by accident. */
export function defined<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}

/** Returns the trimmed string, or undefined if the value is blank or not a string. */
export function textOf(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined;
}

/** Returns the string as it is, even if it is blank. */
export function stringOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/** Returns the first non-empty string. */
export function firstText(...values: unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === 'string' && value !== '');
}

/** Like `textOf`, but also accepts a number. */
export function idOf(value: unknown): string | undefined {
  return textOf(typeof value === 'number' ? String(value) : value);
}

/** Like `stringOf`, but also accepts a number. */
export function anyStringOf(value: unknown): string | undefined {
  return stringOf(value) ?? idOf(value);
}

export function numberOf(value: unknown): number | undefined {
  return Number.isFinite(value) ? (value as number) : undefined;
}

/** Like `numberOf`, but also accepts the number as text. */
export function numericOf(value: unknown): number | undefined {
  return numberOf(textOf(value) ? Number(value) : value);
}

/** Returns a place in a list. Those without one come last. */
export function orderOf(value: unknown): number {
  return numericOf(idOf(value)) ?? Number.MAX_SAFE_INTEGER;
}

export function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.flatMap((item) => idOf(item) ?? []) : [];
}
