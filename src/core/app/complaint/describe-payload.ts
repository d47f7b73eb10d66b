import { maskIdentifier } from '#core/app';

const IDENTIFIER = /id$/i;

/** The JSON text for a log line, which may leave the computer: identifiers masked, and of what people wrote the length. */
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
