/** Every text about missing authorization contains this, by which the window and the drive server recognize it. */
const AUTH_MARK = '云空间授权';

export const DRIVE_AUTH_ERROR = `${AUTH_MARK}无效或已失效，请重新登录后再试`;
export const DRIVE_NO_TOKEN_ERROR = `没有获得${AUTH_MARK}，请先登录`;
export const DRIVE_AUTH_EXPIRED = `${AUTH_MARK}已过期，请重新扫码授权`;
export const DRIVE_AUTH_REQUIRED = `需要${AUTH_MARK}，请用手机扫码`;
export const DRIVE_AUTH_CONFIG_MISSING = `${AUTH_MARK}尚未配置，请联系管理员`;

export const DRIVE_AUTH_DENIED = '授权已取消（你在授权页点了取消），可重新扫码授权';
export const DRIVE_CODE_EXPIRED = '设备码已失效，请重新扫码授权';
export const DRIVE_AUTH_TIMED_OUT = '等待授权超时，请重新扫码授权';

/** After a failed authorization, its message is the error of every operation. */
const RUN_FAILURES = [
  DRIVE_AUTH_DENIED,
  DRIVE_CODE_EXPIRED,
  DRIVE_AUTH_TIMED_OUT,
  '申请设备码失败',
  '轮询授权结果失败',
  '设备码响应缺少',
];

export function isDriveAuthFailure(error: string): boolean {
  return error.includes(AUTH_MARK) || RUN_FAILURES.some((text) => error.startsWith(text));
}

export const DRIVE_SPACE_FULL = '云空间已满，请清理或扩容后重试';
export const DRIVE_NETWORK_ERROR = '无法连接云空间，请检查网络后重试';
export const DRIVE_COPY_UNCHECKED = '无法连接云空间，使用的是这台电脑上的副本，可能不是最新版本';
export const DRIVE_FOLDER_MISSING_ERROR = '这个文件夹已不存在，可能已被删除或移动';
