import type { BillingSnapshot, PrivilegePackage, TamselPremiumInfo } from '#shared/account/billing';
import {
  TOTAL_POINTS,
  isActivePackage,
  membershipModeOf,
  numericPackageValue,
  parseDetailNumber,
  resolveMemberActive,
  statedRemainingPoints,
} from '#shared/account/membership';
import { FREE_BENEFIT_SKU_GROUP_ID } from '#shared/account/protocol';

/** Also used for accounts without a membership. */
const LEGACY_MEMBERSHIP_FALLBACK_LABEL = '标准版';

export interface MembershipSummary {
  label: string;
  action: string;
}

export function getMembershipSummary(snapshot: BillingSnapshot): MembershipSummary {
  const action = '购买';
  if (membershipModeOf(snapshot) === 'tamsel') return { label: tamselMembershipName(snapshot.tamselPremium), action };
  const active = snapshot.privilegeList?.find(isActivePackage);
  return { label: active?.privilegeName?.trim() || LEGACY_MEMBERSHIP_FALLBACK_LABEL, action };
}

function tamselMembershipName(tamsel: TamselPremiumInfo | undefined): string {
  return tamsel?.membershipName ?? tamsel?.subscriptionSkuGroupName ?? LEGACY_MEMBERSHIP_FALLBACK_LABEL;
}

/** False until the first response, and again after the balance is reset on a change of user. */
export function isMembershipKnown(snapshot: BillingSnapshot): boolean {
  const { updatedAt, membershipMode = 'none' } = snapshot;
  return updatedAt > 0 && membershipMode !== 'none' && !lacksPackages(snapshot);
}

/** If only the query for the points packages failed, who never paid for a membership would seem to have no points. */
function lacksPackages({ error, membershipMode, privilegeList = [], tamselPremium }: BillingSnapshot): boolean {
  const hasPaid = tamselPremium?.hasEverPaidTamselMember === true;
  return error !== undefined && membershipMode === 'tamsel' && privilegeList.length === 0 && !hasPaid;
}

export function activeMemberOf({ memberActive, privilegeList, tamselPremium }: BillingSnapshot): boolean {
  if (typeof memberActive === 'boolean') return memberActive;
  return resolveMemberActive(
    privilegeList?.some(isActivePackage) ?? false,
    !!tamselPremium?.membershipName?.trim(),
    tamselPremium?.membershipSkuGroupId === FREE_BENEFIT_SKU_GROUP_ID,
  );
}

export function packageTotal({ total, quota, privilegeDetail }: PrivilegePackage): number {
  const direct = numericPackageValue(total ?? quota);
  return direct > 0 ? direct : (parseDetailNumber(privilegeDetail, [TOTAL_POINTS]) ?? direct);
}

export function packageRemaining(entry: PrivilegePackage, fallback: number): number {
  return statedRemainingPoints(entry) ?? fallback;
}

export function packageUsage(entry: PrivilegePackage, fallback: number) {
  const total = packageTotal(entry);
  const remaining = packageRemaining(entry, fallback);
  const percent = total > 0 ? Math.min(100, Math.max(0, Math.round((remaining / total) * 100))) : 0;
  return { total, remaining, used: Math.max(0, total - remaining), percent };
}

/** Returns an empty string for a package without dates. */
export function packageDateLine({ expireTime, startTime }: PrivilegePackage): string {
  const [end, start] = [expireTime, startTime].map(formatBillingTime);
  return end ? `到期日期: ${end}` : start ? `开始日期: ${start}` : '';
}

function formatBillingTime(text = ''): string {
  // Epoch milliseconds. The Swedish locale writes the local date as year-month-day.
  if (/^\d{13}$/.test(text.trim())) return new Date(Number(text)).toLocaleDateString('sv');
  return text.trim() && formatTamselExpireDate(text);
}

/** The membership's level and plan. */
export function tamselHeading(tamsel: TamselPremiumInfo): string {
  return [tamselMembershipName(tamsel), tamsel.subscriptionSkuName?.trim()].filter(Boolean).join(' · ');
}

/** Formats a membership's expiry date. Without a date, benefits expire at the end of the month. */
export function formatTamselExpireDate(text: string | undefined, now = new Date()): string {
  const given = text?.trim();
  if (!given) return utcMonthEndDate(now);
  const [, year, month, day] =
    /^(\d{4})[/.-](\d{1,2})[/.-](\d{1,2})/.exec(given) ??
    /^(\d{4})(\d\d)(\d\d)/.exec(given.replaceAll(/\D/g, '')) ??
    [];
  return year && month && day ? [year, month.padStart(2, '0'), day.padStart(2, '0')].join('-') : given;
}

export function utcMonthEndDate(now = new Date()): string {
  return new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1, 0)).toISOString().slice(0, 10);
}

export function formatPoints(points: number): string {
  return points.toLocaleString('zh-CN', { maximumFractionDigits: 2 });
}
