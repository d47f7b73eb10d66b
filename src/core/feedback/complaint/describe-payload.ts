import { maskIdentifier } from '#core/base';

const IDENTIFIER = /id$/i;

/** JSON for the log, which may leave the computer: identifiers are masked, and of other texts only the length stays. */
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
