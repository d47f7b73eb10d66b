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

/** Generated once and persisted across restarts. */
export async function ensureLocalAuth(store: SecretStore): Promise<LocalAuth> {
  const stored = parseLocalAuthSecret(await store.get(SERVICE, ACCOUNT));
  if (stored) return stored;
  const created = {
    ak: randomBytes(16).toString('hex'),
    sk: randomBytes(32).toString('hex'),
    agentId: randomUUID(),
  };
  await setVerifiedSecret(store, SERVICE, ACCOUNT, JSON.stringify(created));
  return created;
}

function parseLocalAuthSecret(raw: string | null): LocalAuth | undefined {
  const { ak, sk, agentId } = fieldsOf(parseJson(raw ?? '{}'));
  const isComplete = [ak, sk, agentId].every((value) => typeof value === 'string' && value.trim() !== '');
  return isComplete ? ({ ak, sk, agentId } as LocalAuth) : undefined;
}
