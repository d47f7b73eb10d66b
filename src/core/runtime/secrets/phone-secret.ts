/*
 * Reads and writes the uid and API key as one JSON entry, in which either may be absent.
 */
import { fieldsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import type { SecretStore } from '../contract.ts';
import { setVerifiedSecret } from './verified-secret.ts';

export const PHONE_SERVICE = 'phone-channel';
export const PHONE_ACCOUNT = 'default';

/** Identifies the user to the phone channel and the agent. */
export interface PhoneSecret {
  uid?: string;
  apiKey?: string;
}

/** Returns undefined if no valid secret is stored. */
export async function readPhoneSecret(store: SecretStore): Promise<PhoneSecret | undefined> {
  const stored = await store.get(PHONE_SERVICE, PHONE_ACCOUNT);
  // No entry gives undefined, whereas a readable object with neither field gives an empty
  // `PhoneSecret`.
  const value = stored === null ? undefined : parseJson(stored);
  return value === undefined ? undefined : parsePhoneSecret(value);
}

export function parsePhoneSecret(value: unknown): PhoneSecret {
  const fields = fieldsOf(value);
  const [uid, apiKey] = [textOf(fields.uid), textOf(fields.apiKey)];
  // An empty value adds no key at all, so the result doesn't contain properties set to undefined.
  return { ...(uid && { uid }), ...(apiKey && { apiKey }) };
}

export async function persistPhoneSecret(store: SecretStore, { uid, apiKey }: PhoneSecret): Promise<void> {
  // With nothing to keep, the entry goes away, so the next read finds none.
  if (!uid && !apiKey) return store.remove(PHONE_SERVICE, PHONE_ACCOUNT);
  // `JSON.stringify` leaves out an undefined field: a uid alone is stored as `{"uid":"u1"}`.
  await setVerifiedSecret(store, PHONE_SERVICE, PHONE_ACCOUNT, JSON.stringify({ uid, apiKey }));
}
