import { parseJson } from '#shared/lib/json';

/** Returns the complaint's category, or an empty string if the page sent none. */
export function parseComplainReasonType(submission: string): string {
  return readField(submission, 'reasonType');
}

export function readField(json: string, name: string): string {
  const value = (Object(parseJson(json)) as Record<string, unknown>)[name];
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
}
