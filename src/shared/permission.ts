/**
 * The permission profiles of a session, the default one, and a guard for unchecked values.
 */
export type PermissionProfile = 'default' | 'auto_approve' | 'full_access';
export const DEFAULT_SESSION_PERMISSION: PermissionProfile = 'default';

export function isPermissionProfile(value: unknown): value is PermissionProfile {
  return value === 'default' || value === 'auto_approve' || value === 'full_access';
}
