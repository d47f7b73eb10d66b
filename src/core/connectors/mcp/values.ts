/** Whether the value is a string that is neither empty nor longer than `maxLength`. */
export function isText(value: unknown, maxLength = Infinity): value is string {
  return typeof value === 'string' && value !== '' && value.length <= maxLength;
}

export function hasControlCharacter(text: string): boolean {
  // oxlint-disable-next-line no-control-regex
  return /[\x00-\x1f\x7f]/.test(text);
}

/** A scope or an access token. */
export function isWord(value: unknown, maxLength?: number): value is string {
  return isText(value, maxLength) && !/\s/.test(value) && !hasControlCharacter(value);
}

export function isTimeout(ms: number): boolean {
  return ms >= 1 && ms <= 900_000;
}

/** Returns undefined for a value that can't be encoded, such as one that is nested too deeply. */
export function compactJson(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}
