import { ACCOUNT_UNAVAILABLE } from '#shared/account/unavailable';
import { ZarnError } from '#shared/lib/errors';
import { fieldsOf } from '#shared/lib/fields';
import type { CredentialLocker } from '../credential-locker.ts';

/** Authentication for calls to the cloud's business services. */
export interface MarketAuth {
  /** The business credential of the signed-in account. */
  credential: string;
  /** The user the credential was issued for. */
  uid: string;
  deviceId: string;
}

export type MarketAccount = Pick<CredentialLocker, 'ensure' | 'invalidate' | 'getUid' | 'getDeviceId'>;

/** Returns what to send to `url`. Throws if no user is signed in or no credential can be obtained for that service. */
export async function resolveMarketAuth(locker: MarketAccount, url: string): Promise<MarketAuth> {
  const credential = await locker.ensure(url);
  if (!credential) {
    throw new ZarnError('未登录或 businessCredential 不可用，无法访问云端能力接口', ACCOUNT_UNAVAILABLE);
  }
  const uid = locker.getUid();
  if (!uid) throw new Error('businessCredential 缺少 uid，无法访问云端能力接口');
  return { credential, uid, deviceId: await locker.getDeviceId() };
}

/**
 * Calls the service at `url`, and once more if the cloud has withdrawn the credential, which can happen before it
 * expires. `call` must throw an error with the response's `status`.
 */
export async function callWithMarketAuth<T>(
  locker: MarketAccount,
  url: string,
  call: (auth: MarketAuth) => Promise<T>,
): Promise<T> {
  const auth = await resolveMarketAuth(locker, url);
  try {
    return await call(auth);
  } catch (error) {
    if (fieldsOf(error).status !== 401 || locker.getUid() !== auth.uid) throw error;
    await locker.invalidate();
    const renewed = await resolveMarketAuth(locker, url).catch(() => auth);
    // A new credential is kept although it was refused, and another user's must not be used.
    if (renewed.credential === auth.credential || renewed.uid !== auth.uid) throw error;
    return call(renewed);
  }
}

export function buildMarketHeaders({ credential, uid, deviceId }: MarketAuth): Record<string, string> {
  return { businessCredential: credential, 'x-uid': uid, 'x-device-id': deviceId };
}
