import type { BillingSnapshot, MembershipMode, PrivilegePackage, TamselPremiumInfo } from './billing.ts';

/** Derives points and membership from the responses of the points service. */

export const REMAINING_POINTS = /(?:剩余点数|剩余)\s*[:：]\s*([\d.,]+)/;
export const TOTAL_POINTS = /(?:总量|额度|总数)\s*[:：]\s*([\d.,]+)/;

/** Returns the number captured by the first matching pattern. */
export function parseDetailNumber(lines: unknown, patterns: RegExp[]): number | null {
  const texts = (Array.isArray(lines) ? lines : [lines]).filter((line) => typeof line === 'string');
  const detail = texts.join('\n');
  for (const pattern of patterns) {
    const found = parseNumber(pattern.exec(detail)?.[1]);
    if (found !== undefined) return found;
  }
  return null;
}

/** Parses a number or a numeric string, which may contain thousands separators. */
export function parseNumber(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined;
  const text = typeof value === 'string' ? value.replaceAll(/[,\s]/g, '') : '';
  return /^[+-]?(?:\d+\.?\d*|\.\d+)$/.test(text) ? Number(text) : undefined;
}

export function numericPackageValue(value: unknown): number {
  return parseNumber(value) ?? 0;
}

export function isActivePackage({ privilegeStatus }: PrivilegePackage): boolean {
  return privilegeStatus === 'Active';
}

/** The remaining points reported by the package, or null if it reports none. */
export function statedRemainingPoints({ remaining, privilegeDetail }: PrivilegePackage): number | null {
  if (String(remaining ?? '').trim()) return numericPackageValue(remaining);
  return parseDetailNumber(privilegeDetail, [REMAINING_POINTS]);
}

/** Sums the remaining points of all active packages. Returns `fallback` if none reports any. */
export function legacyRemainingPoints(packages: PrivilegePackage[], fallback: number): number {
  const stated = packages
    .filter(isActivePackage)
    .map(statedRemainingPoints)
    .filter((points) => points !== null);
  return stated.length > 0 ? stated.reduce((sum, points) => sum + points, 0) : fallback;
}

export function tamselTotalPoints(tamsel: TamselPremiumInfo | undefined): number {
  return tamsel?.totalPoints ?? 0;
}

export function resolveMemberActive(hasActivePackage: boolean, hasPremium: boolean, isFreeTier: boolean): boolean {
  return hasActivePackage || (hasPremium && !isFreeTier);
}

export function membershipModeOf({ membershipMode, tamselPremium }: BillingSnapshot): MembershipMode {
  return membershipMode ?? (tamselPremium ? 'tamsel' : 'legacy');
}

export function isPointsNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0;
}
