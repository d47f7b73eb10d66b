import { expect, test } from 'vitest';
import { failureText } from '../lib/errors.ts';
import { explainFailure } from './errors.ts';
import { DRIVE_AUTH_EXPIRED, DRIVE_NETWORK_ERROR } from './texts.ts';

const diskFull = failureText({ code: 'ENOSPC' });

test.each([
  [[diskFull, diskFull, diskFull].join('；'), '磁盘空间不足，请清理后重试'],
  ['aborted；read ECONNRESET', DRIVE_NETWORK_ERROR],
  ['HTTP 403 UPLOAD_FORBIDDEN', '云空间当前限制上传（权益到期或受限），续费或恢复后可再试'],
  [DRIVE_AUTH_EXPIRED, '云空间暂时未授权，请重新登录后再试'],
  ['下载失败（HTTP 502）', '云端服务暂时不可用，请稍后重试'],
  ['错误 5023', '错误 5023'],
])('explains %j', (raw, text) => expect(explainFailure(raw)).toBe(text));
