/** Also for a 403 to a list, which may mean a folder that is no longer shared with the user. */
export const DRIVE_AUTH_ERROR = '云空间授权已失效，或没有访问权限，请重新登录后再试';
export const DRIVE_NO_TOKEN_ERROR = '没有获得云空间授权，请先登录';
export const DRIVE_AUTH_EXPIRED = '云空间授权已过期，请重新扫码授权';
export const DRIVE_AUTH_REQUIRED = '需要云空间授权，请用手机扫码';
export const DRIVE_AUTH_CONFIG_MISSING = '云空间授权尚未配置，请联系管理员';

export const DRIVE_AUTH_DENIED = '授权已取消（你在授权页点了取消），可重新扫码授权';
export const DRIVE_CODE_EXPIRED = '设备码已失效，请重新扫码授权';
export const DRIVE_AUTH_TIMED_OUT = '等待授权超时，请重新扫码授权';

export const DRIVE_SPACE_FULL = '云空间已满，请清理或扩容后重试';
export const DRIVE_NETWORK_ERROR = '无法连接云空间，请检查网络后重试';
/** Names no cause: the drive may be slow, fail, refuse access or have a version that the agent's work keeps out. */
export const DRIVE_COPY_MAY_BE_OLD = '使用的是云空间文件在这台电脑上的副本，可能不是最新版本';
export const DRIVE_FOLDER_MISSING_ERROR = '这个文件夹已不存在，可能已被删除或移动';
