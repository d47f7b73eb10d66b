import { type Fields, fieldsOf, itemsOf, stringOf } from '../lib/fields.ts';
import type { ItemHeader } from './ids.ts';

/** Returns the parts of a "message/stream" request. */
export function messageParts(frame: Fields): Fields[] {
  return itemsOf(fieldsOf(fieldsOf(frame.params).message).parts);
}

export function textFromParts(parts: Fields[]): string {
  return parts.map(({ text }) => stringOf(text)).join('');
}

/** Whether a directive, event or command has the header. */
export function hasHeader(item: { header?: unknown }, { namespace, name }: ItemHeader): boolean {
  const header = fieldsOf(item.header);
  return header.namespace === namespace && header.name === name;
}
