import { maskIdentifier } from '#core/base';

const IDENTIFIER = /id$/i;

/** Redacts JSON for the log, which may be uploaded: masks identifiers and replaces other strings with their length. */
export function describePayload(text: string): string {
  try {
    return JSON.stringify(JSON.parse(text), (key, value: unknown) => {
      if (typeof value !== 'string') return value;
      if (key === 'accessToken') return '***';
      return IDENTIFIER.test(key) ? maskIdentifier(value) : `(${value.length})`;
    });
  } catch {
    return `(${text.length})`;
  }
}
