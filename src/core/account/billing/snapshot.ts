import type { BillingSnapshot, MembershipMode, TamselPremiumInfo } from '#shared/account/billing';
import {
  FREE_BENEFIT_SKU_GROUP_ID,
  isActivePackage,
  legacyRemainingPoints,
  resolveMemberActive,
  tamselTotalPoints,
} from '#shared/account/membership';
import type { SkuInfoResult } from './points-queries.ts';

/** What the points service has answered. */
export interface PointsAnswers {
  premium?: TamselPremiumInfo;
  /** Whether the cloud grants the benefit of premium members. */
  isBenefitOn: boolean;
  /** Missing when the query failed. */
  legacy?: SkuInfoResult;
  error?: string;
}

export function nextSnapshot(
  previous: BillingSnapshot,
  { premium, isBenefitOn, legacy, error }: PointsAnswers,
): BillingSnapshot {
  const packages = legacy?.privilegeList ?? [];
  const hasActivePackage = packages.some(isActivePackage);
  const memberActive = resolveMemberActive(hasActivePackage, isBenefitOn, isFreeTier(premium));
  const tamselPoints = tamselTotalPoints(premium);
  const settled = { loading: false, updatedAt: Date.now(), ...(error !== undefined && { error }) };

  const isPaid = premium?.hasEverPaidTamselMember === true;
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
  if (!legacy) return { ...previous, ...settled };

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

/** Whether the account has nothing but what is free for everyone. */
function isFreeTier(premium: TamselPremiumInfo | undefined): boolean {
  return !premium?.membershipSkuGroupId || premium.membershipSkuGroupId === FREE_BENEFIT_SKU_GROUP_ID;
}

/** A package that is still in force names the membership. */
function resolveMembershipMode(isBenefitOn: boolean, hasActivePackage: boolean): MembershipMode {
  return isBenefitOn && !hasActivePackage ? 'tamsel' : 'legacy';
}
