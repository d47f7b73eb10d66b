import { fieldsOf, idOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

/** Returns the complaint's category, or an empty string if the page sent none. */
export function parseComplainReasonType(submission: string): string {
  return readField(submission, 'reasonType');
}

export function readField(json: string, name: string): string {
  return idOf(fieldsOf(parseJson(json))[name]) ?? '';
}
