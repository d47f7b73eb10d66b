import type { SecretStore } from '../contract.ts';
import { setVerifiedSecret } from './verified-secret.ts';

const SERVICE = 'phone-channel';
const ACCOUNT = 'default';

/** By this the phone finds this computer, and the agent knows for whom it works. */
export interface PhoneSecret {
  uid?: string;
  apiKey?: string;
}

export async function readPhoneSecret(store: SecretStore): Promise<PhoneSecret> {
  const stored = await store.get(SERVICE, ACCOUNT);
  try {
    const { uid, apiKey } = JSON.parse(stored ?? '{}') as Record<string, unknown>;
    return { ...(isText(uid) && { uid }), ...(isText(apiKey) && { apiKey }) };
  } catch {
    return {};
  }
}

export async function persistPhoneSecret(store: SecretStore, { uid, apiKey }: PhoneSecret): Promise<void> {
  if (!uid && !apiKey) return store.remove(SERVICE, ACCOUNT);
  await setVerifiedSecret(store, SERVICE, ACCOUNT, JSON.stringify({ uid, apiKey }));
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
