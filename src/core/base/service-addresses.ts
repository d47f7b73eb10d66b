import type { AccessZone } from '#shared/account/account';

/** Where the cloud services of one access zone are reached. */
export interface ZoneAddresses {
  authorize: string;
  token: string;
  tokenInfo: string;
  businessCredential: string;
  gatewayToken: string;
  modelApi: string;
  /** The market's answer to which models the account may use. */
  modelQuery: string;
  /** Bases of the services that the agent calls. */
  skillApi: string;
  fileUpload: string;
  /** The market's answer to where the update feed lies. */
  updatePages: string;
  /** A WebSocket address. */
  pluginChannel: string;
  contentSafety: string;
  /** Base of what users tell the maker. */
  feedback: string;
  /** The page on which users complain of answers. */
  complainCenter: string;
  billing: BillingAddresses;
}

export interface BillingAddresses {
  taskStatus: string;
  privilegeQuery: string;
  orderOperate: string;
  membershipControl: string;
  /** The page that sells memberships; ends in a query that more can be added to. */
  checkout: string;
  /** Whose records a premium member's points detail lists. */
  mediaIds: string[];
}

/** "services.json" of the installation's resources. */
export interface ServiceAddresses {
  clientId: string;
  redirectUri: string;
  userScope: string;
  skillScope: string;
  platformAgentId: string;
  zones: Record<AccessZone, ZoneAddresses>;
}
