/** A package of points as the service lists it; the texts are free. */
export interface PrivilegePackage {
  privilegeId?: string;
  privilegeName?: string;
  /** "Active" while it is in force. */
  privilegeStatus?: string;
  total?: number | string;
  quota?: number | string;
  remaining?: number | string;
  privilegeDetail?: string | string[] | number;
  remainingPoints?: number | string;
  remainPoint?: number | string;
  remainPoints?: number | string;
  point?: number | string;
  expireTime?: string;
  startTime?: string;
  compensationTitle?: string;
  compensationDescription?: string;
}

/** The premium membership of an account. */
export interface TamselPremiumInfo {
  hasEverPaidTamselMember?: boolean;
  membershipSkuGroupId?: string;
  membershipName?: string;
  totalPoints?: number;
  subscriptionSkuGroupName?: string;
  subscriptionSkuName?: string;
  subscriptionExpireTime?: string;
}

export type MembershipMode = 'none' | 'legacy' | 'tamsel';

/** What is known of the account's points and membership. */
export interface BillingSnapshot {
  points: number;
  loading: boolean;
  /** Milliseconds; 0 before anything was loaded. */
  updatedAt: number;
  error?: string;
  privilegeList?: PrivilegePackage[];
  membershipMode?: MembershipMode;
  memberActive?: boolean;
  legacyPoints?: number;
  tamselPoints?: number;
  /** The figure to show. */
  displayPoints?: number;
  tamselPremium?: TamselPremiumInfo;
}

/** The points that one finished turn consumed. */
export interface RoundCost {
  conversationId: string;
  interactionId: string;
  syncInteractionId?: string;
  consumedPoints: number;
  at: number;
}

export interface OrderRecord {
  /** With its sign. */
  change?: string;
  type?: string;
  bizId?: string;
  bizTitle?: string;
  bizDescription?: string;
  subType?: string;
  mediaIcon?: string;
  createTime?: string;
}

export interface OrderRecordsPage {
  records: OrderRecord[];
  total: number;
  currentPage: number;
  pageSize: number;
}

/** What a turn without balance fails with. */
export const INSUFFICIENT_BALANCE_CODE = 'INSUFFICIENT_BALANCE';
export const MEMBERSHIP_REQUIRED_MESSAGE = '点数余额不足，购买会员后即可继续使用';
