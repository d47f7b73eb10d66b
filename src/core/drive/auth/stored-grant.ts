import type { SecureStore } from '#core/account';
import { maskSecret } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { textOf } from '#shared/lib/fields';
import { bodyFields } from '../rest/replies.ts';
import type { DriveLog } from '../rest/request.ts';
import type { CloudDriveAuthConfig } from './config.ts';

const SERVICE = 'cloud-drive';
const DRIVE_AUTH_ACCOUNT = 'default';

export type GrantStore = Pick<SecureStore, 'get' | 'set' | 'remove'>;

export interface DriveAuthRecord {
  accessToken: string;
  expiresAt: number;
  hostname: string;
  clientId: string;
  openId?: string;
  obtainedAt: number;
}

/** Earlier versions kept one grant for the whole computer. Moves it to the user whom it names. Never rejects. */
export async function takeFormerGrant(former: GrantStore, store: GrantStore, userId: string): Promise<void> {
  try {
    const text = await former.get(SERVICE, DRIVE_AUTH_ACCOUNT);
    if (!text || bodyFields(text).userId !== userId) return;
    await store.set(SERVICE, DRIVE_AUTH_ACCOUNT, text);
    await former.remove(SERVICE, DRIVE_AUTH_ACCOUNT);
  } catch {
    // It stays where it is until the next sign-in.
  }
}

/** A user's stored grant. One that names another user counts as none. Nothing rejects. */
export function createStoredGrant(store: GrantStore, userId: string, logger?: DriveLog) {
  const read = () => store.get(SERVICE, DRIVE_AUTH_ACCOUNT).catch(() => null);
  const warn = (text: string) => (error: unknown) => logger?.warn(`[cloud-drive-auth] ${text}: ${errorMessage(error)}`);

  return {
    async load({ host, clientId }: CloudDriveAuthConfig): Promise<DriveAuthRecord | undefined> {
      const record = bodyFields((await read()) ?? '');
      if (!textOf(record.accessToken) || typeof record.expiresAt !== 'number' || record.userId !== userId)
        return undefined;
      if (record.hostname === host && record.clientId === clientId) return record as unknown as DriveAuthRecord;
      logger?.info('[cloud-drive-auth] 已存票据与当前域名/client 不一致，按未授权处理');
      return undefined;
    },

    async save(record: DriveAuthRecord): Promise<void> {
      const { clientId, hostname, accessToken, expiresAt } = record;
      try {
        await store.set(SERVICE, DRIVE_AUTH_ACCOUNT, JSON.stringify({ ...record, userId }));
        const until = new Date(expiresAt).toISOString();
        logger?.info(
          `[cloud-drive-auth] 授权成功并写入安全存储：client=${clientId} host=${hostname} token=${maskSecret(accessToken)} 有效期至=${until}`,
        );
      } catch (error) {
        warn('授权结果写盘失败')(error);
      }
    },

    async clear(): Promise<void> {
      const report = warn('清除云空间票据失败');
      await store.remove(SERVICE, DRIVE_AUTH_ACCOUNT).catch(report);
      // Otherwise the next start would sign in again.
      if (await read()) await store.set(SERVICE, DRIVE_AUTH_ACCOUNT, '{}').catch(report);
    },
  };
}
