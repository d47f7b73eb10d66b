/** A points package as returned by the service. Its strings are free-form. */
export interface PrivilegePackage {
  privilegeId?: string;
  privilegeName?: string;
  /** "Active" while the package is valid. */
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

/** The latest known points and membership of the account. */
export interface BillingSnapshot {
  points: number;
  loading: boolean;
  /** Epoch milliseconds; 0 until the first load. */
  updatedAt: number;
  error?: string;
  privilegeList?: PrivilegePackage[];
  membershipMode?: MembershipMode;
  memberActive?: boolean;
  legacyPoints?: number;
  tamselPoints?: number;
  /** The balance to display. */
  displayPoints?: number;
  tamselPremium?: TamselPremiumInfo;
}

/** The points that one finished turn consumed. */
export interface RoundCostPush {
  conversationId: string;
  interactionId: string;
  syncInteractionId?: string;
  consumedPoints: number;
  at: number;
}

export interface OrderRecord {
  /** Signed amount. */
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

/** Error code of a turn refused for lack of points. */
export const INSUFFICIENT_BALANCE_CODE = 'INSUFFICIENT_BALANCE';
export const MEMBERSHIP_REQUIRED_MESSAGE = '点数余额不足，购买会员后即可继续使用';
