import { expect, test } from 'vitest';
import type { DriveFailure } from '#shared/drive/files';
import type { DriveProvider } from '../rest/listing.ts';
import type { DriveFile, ReadFailure } from '../rest/replies.ts';
import type { LocalCopy } from './local-copies.ts';
import { findConflict } from './save-back.ts';

const version = { size: 1, modifiedAt: 'now' };

test.each<[string, DriveFile | ReadFailure, boolean | DriveFailure, object | undefined]>([
  ['is unchanged', version, true, undefined],
  ['has changed', version, false, { changedInDrive: true }],
  ["can't be looked up", { error: '云空间请求失败（HTTP 403）' }, true, { error: '云空间请求失败（HTTP 403）' }],
  ["can't be compared", version, { ok: false, error: '云端服务暂时不可用' }, { error: '云端服务暂时不可用' }],
])('a file in the drive that %s', async (_state, file, isInDrive, conflict) => {
  const provider = { child: async () => ({ id: 'a' }), describe: async () => file } as unknown as DriveProvider;
  const copy = { id: 'a' } as LocalCopy;
  const found = await findConflict(provider, copy, { fileName: 'a.txt' }, async () => isInDrive);
  if (conflict) expect(found).toMatchObject(conflict);
  expect(found?.changedInDrive).toBe(conflict && 'changedInDrive' in conflict ? true : undefined);
});
