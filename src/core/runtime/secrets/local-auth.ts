import { randomBytes, randomUUID } from 'node:crypto';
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
  try {
    const { ak, sk, agentId } = JSON.parse(raw ?? '{}') as Record<string, unknown>;
    const isComplete = [ak, sk, agentId].every((value) => typeof value === 'string' && value.trim() !== '');
    return isComplete ? ({ ak, sk, agentId } as LocalAuth) : undefined;
  } catch {
    return undefined;
  }
}
