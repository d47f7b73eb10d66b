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

/** The grant in a user's store. Nothing rejects. */
export function createStoredGrant(store: GrantStore, logger?: DriveLog) {
  const read = () => store.get(SERVICE, DRIVE_AUTH_ACCOUNT).catch(() => null);
  const warn = (text: string) => (error: unknown) => logger?.warn(`[cloud-drive-auth] ${text}: ${errorMessage(error)}`);

  return {
    async load({ host, clientId }: CloudDriveAuthConfig): Promise<DriveAuthRecord | undefined> {
      const record = bodyFields((await read()) ?? '');
      if (!textOf(record.accessToken) || typeof record.expiresAt !== 'number') return undefined;
      if (record.hostname === host && record.clientId === clientId) return record as unknown as DriveAuthRecord;
      logger?.info('[cloud-drive-auth] 已存票据与当前域名/client 不一致，按未授权处理');
      return undefined;
    },

    async save(record: DriveAuthRecord): Promise<void> {
      const { clientId, hostname, accessToken, expiresAt } = record;
      try {
        await store.set(SERVICE, DRIVE_AUTH_ACCOUNT, JSON.stringify(record));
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
