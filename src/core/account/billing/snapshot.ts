import type { BillingSnapshot, MembershipMode, TamselPremiumInfo } from '#shared/account/billing';
import {
  isActivePackage,
  legacyRemainingPoints,
  resolveMemberActive,
  tamselTotalPoints,
} from '#shared/account/membership';
import { FREE_BENEFIT_SKU_GROUP_ID } from '#shared/account/protocol';
import type { SkuInfoResult } from './points-queries.ts';

/** Results of the points queries. */
export interface PointsQueryResults {
  premium?: TamselPremiumInfo;
  /** Whether the cloud has enabled the benefit for premium members. Absent if the query failed. */
  isBenefitOn?: boolean;
  /** Absent if the query failed. */
  legacy?: SkuInfoResult;
  /** Why a query has failed, if one has. */
  error?: string;
}

export function nextSnapshot(
  previous: BillingSnapshot,
  { premium, isBenefitOn, legacy, error }: PointsQueryResults,
): BillingSnapshot {
  const packages = legacy?.privilegeList ?? [];
  const hasActivePackage = packages.some(isActivePackage);
  const tamselPoints = tamselTotalPoints(premium);
  const settled = { loading: false, updatedAt: Date.now(), ...(error !== undefined && { error }) };

  const isPaid = premium?.hasEverPaidTamselMember === true;
  const memberActive = resolveMemberActive(hasActivePackage, isBenefitOn ?? isPaid, isFreeTier(premium));
  if (isPaid || (!legacy && isBenefitOn)) {
    return {
      ...settled,
      points: isPaid ? tamselPoints : previous.points,
      legacyPoints: 0,
      tamselPoints,
      displayPoints: tamselPoints,
      membershipMode: 'tamsel',
      memberActive,
      privilegeList: [],
      ...(premium && { tamselPremium: premium }),
    };
  }
  // What the failed query would have added is missing, so a member would seem to be none.
  const hadNoPremium = previous.membershipMode === 'legacy' && !previous.tamselPoints;
  if (!legacy || (error !== undefined && !hadNoPremium)) return { ...previous, ...settled };

  const legacyPoints = legacyRemainingPoints(packages, legacy.points);
  return {
    ...settled,
    points: legacy.points,
    legacyPoints,
    ...(isBenefitOn && { tamselPoints }),
    displayPoints: legacyPoints + (isBenefitOn ? tamselPoints : 0),
    membershipMode: resolveMembershipMode(isBenefitOn, hasActivePackage),
    memberActive,
    privilegeList: packages,
    ...(isBenefitOn && premium && { tamselPremium: premium }),
  };
}

/** Whether the account has only the free benefit. */
function isFreeTier(premium: TamselPremiumInfo | undefined): boolean {
  return !premium?.membershipSkuGroupId || premium.membershipSkuGroupId === FREE_BENEFIT_SKU_GROUP_ID;
}

/** An active legacy package takes precedence over the premium membership. */
function resolveMembershipMode(isBenefitOn: boolean | undefined, hasActivePackage: boolean): MembershipMode {
  return isBenefitOn && !hasActivePackage ? 'tamsel' : 'legacy';
}
