import type { PermissionProfile } from '#shared/chat/permission';

export const FULL_ACCESS_PROFILE = 'full_access' satisfies PermissionProfile;

interface PermissionProfileOption {
  id: PermissionProfile;
  label: string;
  desc: string;
}

export const PERMISSION_PROFILES: readonly PermissionProfileOption[] = [
  { id: 'default', label: '默认权限', desc: '运行命令、联网和修改文件前先询问你' },
  { id: 'auto_approve', label: '自动批准', desc: '不再逐次询问，除非安全规则要求，或同时运行的任务权限更严格' },
  { id: FULL_ACCESS_PROFILE, label: '完全访问', desc: '不询问，也不受权限规则限制，沙箱仍然有效' },
];
