/*
 * Turns the raw text that a connector's program prints into data. One pass over the text tracks
 * open brackets and strings to find where each outermost JSON document ends, and parses just that
 * slice; the status reader builds on it and looks at the last document alone.
 */
import { isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

// oxlint-disable-next-line no-control-regex
const ANSI_SEQUENCE = /\u001B\[[0-?]*[ -/]*[@-~]/g;

export function stripAnsi(text: string): string {
  return text.replace(ANSI_SEQUENCE, '');
}

/** Returns the JSON documents in a program's output, or none at all if one of them is malformed. */
export function connectorJsonDocuments(output: string, openers = '{['): unknown[] {
  const text = stripAnsi(output);
  const documents: unknown[] = [];
  const closers: string[] = [];
  let start = 0;
  let isInString = false;
  for (let index = 0; index < text.length; index += 1) {
    const character = text[index]!;
    if (closers.length === 0) {
      // The openers matter only between documents, so in `ok {"a":[1]}` the first three characters
      // are skipped and `start` becomes 3, while the inner bracket counts regardless.
      if (!openers.includes(character)) continue;
      start = index;
    }
    if (isInString) {
      // Skipping the escaped character keeps `\"` from ending the string.
      if (character === '\\') index += 1;
      else if (character === '"') isInString = false;
    } else if (character === '"') {
      isInString = true;
    } else if (character === '{' || character === '[') {
      closers.push(character === '{' ? '}' : ']');
    } else if (character === '}' || character === ']') {
      if (closers.pop() !== character) return [];
      if (closers.length > 0) continue;
      const document = parseJson(text.slice(start, index + 1));
      if (document === undefined) return [];
      documents.push(document);
    }
  }
  // An unclosed document voids the ones before it too.
  return closers.length === 0 ? documents : [];
}

export function connectorStatusReply(output: string): { protocolVersion: 1; authenticated: boolean } | undefined {
  const reply = connectorJsonDocuments(output).at(-1);
  if (!isFields(reply) || reply.protocolVersion !== 1 || typeof reply.authenticated !== 'boolean') return undefined;
  return { protocolVersion: 1, authenticated: reply.authenticated };
}
