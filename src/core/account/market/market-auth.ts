import type { CredentialLocker } from '../credential-locker.ts';

/** Authentication for calls to the cloud's business services. */
export interface MarketAuth {
  /** The business credential of the signed-in account. */
  credential: string;
  /** The user the credential was issued for. */
  uid: string;
  deviceId: string;
}

export type MarketAccount = Pick<CredentialLocker, 'ensure' | 'getUid' | 'getDeviceId'>;

/** Throws if no user is signed in or no credential can be obtained. */
export async function resolveMarketAuth(locker: MarketAccount): Promise<MarketAuth> {
  const credential = await locker.ensure();
  if (!credential) throw new Error('未登录或 businessCredential 不可用，无法访问云端能力接口');
  const uid = locker.getUid();
  if (!uid) throw new Error('businessCredential 缺少 uid，无法访问云端能力接口');
  return { credential, uid, deviceId: await locker.getDeviceId() };
}

export async function callWithMarketAuth<T>(locker: MarketAccount, call: (auth: MarketAuth) => Promise<T>): Promise<T> {
  return call(await resolveMarketAuth(locker));
}

export function buildMarketHeaders({ credential, uid, deviceId }: MarketAuth): Record<string, string> {
  return { businessCredential: credential, 'x-uid': uid, 'x-device-id': deviceId };
}
