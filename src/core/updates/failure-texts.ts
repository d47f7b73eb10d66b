import { UPDATE_ERROR_MESSAGES, updateErrorForDisplay } from '#shared/desktop/updates';
import { parseInstallerLaunchDiagnostic } from '#shell';

type Reason = keyof typeof UPDATE_ERROR_MESSAGES;

const LAUNCH_REASONS: Record<number, Reason> = {
  1223: 'cancelled',
  32: 'busy',
  33: 'busy',
  2: 'missing',
  3: 'missing',
  5: 'permission',
  740: 'permission',
  193: 'invalid',
};

/** For launch errors without a code. The first match wins. */
const LAUNCH_TEXTS: [RegExp, Reason][] = [
  [/\b1223\b|canceled by the user|被用户取消|操作已取消/i, 'cancelled'],
  [/sharing violation|being used by another process|正在使用此文件/i, 'busy'],
  [/cannot find|找不到指定的文件|ENOENT/i, 'missing'],
  [/EACCES|elevation required|要求提升|requires elevation/i, 'permission'],
];

const OPERATION_TEXTS: [RegExp, Reason][] = [
  [/ENOSPC|disk full/i, 'diskFull'],
  [/EBUSY|sharing violation|being used by another process|正在使用此文件/i, 'busy'],
  [/EACCES|EPERM/i, 'downloadPermission'],
  [/aborted|下载中断/i, 'interrupted'],
  [/ECONNRESET|ECONNREFUSED|ENOTFOUND|ETIMEDOUT|EAI_AGAIN|超时/i, 'network'],
];

/** Returns the user-facing message for a failed installer launch. */
export function formatInstallerLaunchError(raw: string): string {
  const diagnostic = parseInstallerLaunchDiagnostic(raw);
  if (diagnostic) return UPDATE_ERROR_MESSAGES[LAUNCH_REASONS[diagnostic.code] ?? 'launch'];
  return findMessage(LAUNCH_TEXTS, raw, 'launch');
}

/** Returns the user-facing message for a failed check or download. */
export function formatUpdateOperationError(raw: string, phase: 'check' | 'download'): string {
  return findMessage(OPERATION_TEXTS, raw, phase);
}

function findMessage(texts: [RegExp, Reason][], raw: string, phase: Reason): string {
  const [, reason] = texts.find(([pattern]) => pattern.test(raw)) ?? [];
  return reason ? UPDATE_ERROR_MESSAGES[reason] : updateErrorForDisplay(raw, UPDATE_ERROR_MESSAGES[phase]);
}
