/** The latest release and the progress of updating to it. */
export interface UpdateState {
  status: 'checking' | 'up-to-date' | 'available' | 'downloading' | 'installing' | 'error';
  /** The notice to show to the user. */
  notice: 'none' | 'upToDate' | 'available';
  /** Whether an update is available, even after the user dismissed the notice. */
  badge: boolean;
  currentVersion: string;
  availableVersion: string;
  notes?: string;
  /** Newest first. */
  changelog: ChangelogRelease[];
  /** The installer is downloaded and verified. */
  installReady?: boolean;
  installKind?: InstallKind;
  /** The running version is below the minimum that the service supports. */
  forced?: boolean;
  downloadBytes?: number;
  downloadTotal?: number;
  /** One of `UPDATE_ERROR_MESSAGES`. */
  error?: string;
}

/** Whether an installer contains the whole application or only the changes since a given version. */
export type InstallKind = 'full' | 'delta';

export interface ChangelogRelease {
  version: string;
  date?: string;
  items: ChangelogItem[];
}

export interface ChangelogItem {
  title: string;
  description?: string;
}

/** The only update errors that are shown to the user. */
export const UPDATE_ERROR_MESSAGES = {
  check: '检查更新失败，请稍后重试',
  download: '更新安装包下载失败，请稍后重试',
  launch: '无法启动安装器，请稍后重试',
  unknown: '更新失败，请重试或使用完整安装包',
  busy: '安装包正被占用，请稍后再试',
  cancelled: '已取消系统授权，安装未开始',
  missing: '找不到安装包，请重新下载更新',
  permission: '无法以管理员身份启动安装器，请在弹出的系统授权中允许',
  invalid: '安装包无法运行，请重新下载或使用完整安装包',
  checksum: '安装包校验失败，请重试或改用完整安装包',
  interrupted: '更新下载已中断，请重新下载',
  diskFull: '磁盘空间不足，请清理空间后重试更新',
  downloadPermission: '无法保存更新安装包，请检查下载目录权限后重试',
  network: '更新网络连接失败，请检查网络后重试',
};

/** Returns the text if it is one of `UPDATE_ERROR_MESSAGES`, otherwise `fallback`. */
export function updateErrorForDisplay(raw: string, fallback = UPDATE_ERROR_MESSAGES.unknown): string {
  const text = raw.replace(/^\s*Error:\s*/, '').trim();
  return Object.values(UPDATE_ERROR_MESSAGES).includes(text) ? text : fallback;
}
