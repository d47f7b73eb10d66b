import { createHmac, timingSafeEqual } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { LocalAuth } from '#core/runtime';
import { RELAY_CREDENTIAL_HEADERS } from '#shared/agent/protocol';
import { type Fields, fieldsOf } from '#shared/lib/fields';

const MAX_CLOCK_DIFFERENCE_MS = 5 * 60_000;

function matches(given: unknown, expected: string): boolean {
  if (typeof given !== 'string' || !given) return false;
  const [one, other] = [Buffer.from(given), Buffer.from(expected)];
  return one.length === other.length && timingSafeEqual(one, other);
}

function verifyLocalAuthFields(auth: LocalAuth, { agentId, ak, ts, sign }: Fields): boolean {
  if (!auth.sk || typeof ts !== 'string' || !(Math.abs(Date.now() - Number(ts)) <= MAX_CLOCK_DIFFERENCE_MS)) {
    return false;
  }
  const expectedSign = createHmac('sha256', auth.sk).update(ts).digest('base64');
  return matches(agentId, auth.agentId) && matches(ak, auth.ak) && matches(sign, expectedSign);
}

export function verifyPipeAuthFrame(auth: LocalAuth, frame: unknown): boolean {
  return fieldsOf(frame).type === 'auth' && verifyLocalAuthFields(auth, fieldsOf(frame));
}

export function verifyLocalClient(auth: LocalAuth, headers: IncomingHttpHeaders): boolean {
  const names = Object.entries(RELAY_CREDENTIAL_HEADERS);
  return verifyLocalAuthFields(auth, Object.fromEntries(names.map(([field, name]) => [field, headers[name]])));
}
