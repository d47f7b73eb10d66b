import { expect, test } from 'vitest';
import { UPDATE_ERROR_MESSAGES as texts } from '#shared/desktop/updates';
import { formatInstallerLaunchError, formatUpdateOperationError } from './failure-texts.ts';

test.each([
  ['Error: INSTALL_LAUNCH_ERROR:1223', texts.cancelled],
  ['INSTALL_LAUNCH_ERROR:{"code":740}\n{"exitCode":1}', texts.permission],
  ['INSTALL_LAUNCH_ERROR:{"code":"5"} sharing violation', texts.busy],
  ['INSTALL_LAUNCH_ERROR:{"code":87}', texts.launch],
  ['Error: spawn /tmp/setup ENOENT', texts.missing],
  ['an unknown system error', texts.launch],
])('formats the launch error %j', (raw, text) => expect(formatInstallerLaunchError(raw)).toBe(text));

test.each([
  ['Error: ENOSPC: no space left on device', texts.diskFull],
  ["Error: EBUSY: resource busy, open 'x.exe'", texts.busy],
  ["Error: EACCES: permission denied, open 'x'", texts.downloadPermission],
  ['Error: aborted ECONNRESET', texts.interrupted],
  ['Error: getaddrinfo ENOTFOUND download.example', texts.network],
  [`Error: ${texts.checksum}`, texts.checksum],
  ['Error: 更新清单缺少有效 version', texts.check],
])('formats the check error %j', (raw, text) => expect(formatUpdateOperationError(raw, 'check')).toBe(text));
