/** From most to least restrictive. */
const PROFILES = ['default', 'auto_approve', 'full_access'] as const;

export type PermissionProfile = (typeof PROFILES)[number];
export const DEFAULT_SESSION_PERMISSION: PermissionProfile = 'default';

export function isPermissionProfile(value: unknown): value is PermissionProfile {
  return (PROFILES as readonly unknown[]).includes(value);
}

export function strictestProfile(profiles: Iterable<PermissionProfile>): PermissionProfile | undefined {
  const given = new Set(profiles);
  return PROFILES.find((profile) => given.has(profile));
}

/** Whether the first profile allows less than the second. */
export function isStricter(profile: PermissionProfile | undefined, than: PermissionProfile | undefined): boolean {
  return profile !== undefined && than !== undefined && PROFILES.indexOf(profile) < PROFILES.indexOf(than);
}

/** Reads the permission that a message from the phone asks for. */
export function permissionProfileFromMobileClientVariable(value: unknown): PermissionProfile | undefined {
  const name = typeof value === 'string' ? value.trim().toLowerCase() : undefined;
  return isPermissionProfile(name) ? name : undefined;
}
