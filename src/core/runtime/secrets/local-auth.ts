/*
 * Returns the relay credentials from the secret store, or else takes a complete set from `plain`
 * or random bytes and stores it before handing it out.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import type { SecretStore } from '../contract.ts';
import { setVerifiedSecret } from './verified-secret.ts';

const SERVICE = 'local-relay';
const ACCOUNT = 'default';

/** The gateway's credentials for the core's relay. */
export interface LocalAuth {
  ak: string;
  sk: string;
  agentId: string;
}

/** Generated once, or taken over from an older version's file, and persisted across restarts. */
export async function ensureLocalAuth(store: SecretStore, plain: unknown): Promise<LocalAuth> {
  // A missing entry is treated as an empty object, which then fails the same check as an
  // incomplete one.
  const stored = parseLocalAuthSecret(parseJson((await store.get(SERVICE, ACCOUNT)) ?? '{}'));
  if (stored) return stored;
  // The set is replaced as a whole, so `ak` and `sk` can't come from different sources. The hex
  // texts have 32 and 64 characters.
  const created = parseLocalAuthSecret(plain) ?? {
    ak: randomBytes(16).toString('hex'),
    sk: randomBytes(32).toString('hex'),
    agentId: randomUUID(),
  };
  await setVerifiedSecret(store, SERVICE, ACCOUNT, JSON.stringify(created));
  return created;
}

function parseLocalAuthSecret(value: unknown): LocalAuth | undefined {
  const { ak, sk, agentId } = fieldsOf(value);
  // One bad field rejects all three: with `"sk":1` the result is undefined, although `ak` and
  // `agentId` are fine.
  const isComplete = [ak, sk, agentId].every((field) => typeof field === 'string' && field.trim() !== '');
  return isComplete ? ({ ak, sk, agentId } as LocalAuth) : undefined;
}
