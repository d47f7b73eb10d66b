import { type PermissionProfile, isPermissionProfile } from '#shared/chat/permission';

type Level = 'ask' | 'allow' | 'deny';

/** The agent config values for a permission profile. */
export interface PermissionKnobs {
  enabled: boolean;
  permissionMode: 'normal' | 'strict';
  bashLevel: Level;
  networkLevel: Level;
  fileGuardDefaultRw: Level;
}

const KNOBS: Record<PermissionProfile, PermissionKnobs> = {
  default: {
    enabled: true,
    permissionMode: 'strict',
    bashLevel: 'ask',
    networkLevel: 'ask',
    fileGuardDefaultRw: 'ask',
  },
  auto_approve: {
    enabled: true,
    permissionMode: 'normal',
    bashLevel: 'allow',
    networkLevel: 'allow',
    fileGuardDefaultRw: 'allow',
  },
  full_access: {
    enabled: false,
    permissionMode: 'normal',
    bashLevel: 'allow',
    networkLevel: 'allow',
    fileGuardDefaultRw: 'allow',
  },
};

function normalizePermissionProfile(profile: unknown): PermissionProfile {
  return isPermissionProfile(profile) ? profile : 'auto_approve';
}

export function resolveDovrinPermissionConfig(profile: unknown): PermissionKnobs {
  return KNOBS[normalizePermissionProfile(profile)];
}
