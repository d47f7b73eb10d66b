/*
 * Rewrites the body of a complaint submission so that its description starts with a prefix and the
 * user's id, leaving other requests and non-object bodies alone.
 */
import type { ComplainMeta } from '#shared/desktop/complaint';
import { isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

const SUBMIT_PATH = '/api/v2/h5/complaints/submit';
const DEFAULT_PREFIX = '【PelvoDevu】';
const MAX_DESC_CHARS = 512;

/** Prefixes the complaint description with the application name and uid. Returns undefined if nothing changes. */
export function decorateComplainSubmitBody(
  url: string,
  body: unknown,
  { uid = '', descPrefix = DEFAULT_PREFIX }: ComplainMeta,
): { body: string; complainDesc: string } | undefined {
  if (typeof body !== 'string' || !url.includes(SUBMIT_PATH)) return undefined;
  const complaint = parseJson(body);
  if (!isFields(complaint)) return undefined;
  const description = typeof complaint.complainDesc === 'string' ? complaint.complainDesc : '';
  // A blank uid adds nothing, so the head is then just the prefix.
  const head = descPrefix + (uid.trim() && `(UID: ${uid.trim()})`);
  // Keeps a resent body from being prefixed twice. An empty head also ends here, since every
  // string starts with it.
  if (description.startsWith(head)) return undefined;
  // Spreading splits by code point, so the limit, which includes the head, can't cut an emoji in
  // half.
  const complainDesc = [...(head + description)].slice(0, MAX_DESC_CHARS).join('');
  return { body: JSON.stringify({ ...complaint, complainDesc }), complainDesc };
}
