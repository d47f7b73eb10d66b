import type { AccessZone } from '#shared/account/account';

/** The cloud service URLs of one access zone. */
export interface ZoneAddresses {
  /** The id of this product in the zone's market, billing and cloud agent. */
  platformAgentId: string;
  authorize: string;
  token: string;
  tokenInfo: string;
  businessCredential: string;
  gatewayToken: string;
  modelApi: string;
  /** Market endpoint that lists the models the account may use. */
  modelQuery: string;
  /** Base URL of the gallery, which lists skills, experts, quick actions and connectors. */
  market?: string;
  /** Base URLs of the services that the agent calls. */
  skillApi: string;
  fileUpload: string;
  /** Market endpoint that returns the update feed's URL. */
  updatePages: string;
  /** A WebSocket URL. */
  pluginChannel: string;
  /** WebSocket URL of the cloud's phone channel. Without it, no phone can reach this computer. */
  phoneRelay?: string;
  /** The cloud agent's WebSocket URL. The channel settings may override it. */
  cloudChat?: string;
  contentSafety: string;
  /** WebSocket URL of the service that stores the reported turns and serves the topics. */
  conversationReport?: string;
  /** The document that names the cloud drive's base URL, and the base URL to use without it. */
  driveConfig?: string;
  drive?: string;
  /** Base URL of the feedback service. */
  feedback: string;
  /** The page where users report answers. */
  complainCenter: string;
  billing: BillingAddresses;
  /** Base URL of a PlantUML server. Without it, such diagrams are shown as code. */
  plantUml?: string;
  /** Base URLs of the services that deploy themes to the account's devices, and that list those devices. */
  themeGateway?: string;
  deviceStatus?: string;
  /** Without it, no usage is reported. */
  analytics?: AnalyticsAddresses;
}

interface AnalyticsAddresses {
  script: string;
  /** The script's SHA-256 digest in lower-case hex. */
  scriptSha256: string;
  report: string;
  idsite: string;
}

export interface BillingAddresses {
  taskStatus: string;
  privilegeQuery: string;
  orderOperate: string;
  membershipControl: string;
  /** The membership checkout page. Ends in a query string, so parameters can be appended. */
  checkout: string;
  /** Media ids whose records appear in a premium member's points history. */
  mediaIds: string[];
}

/** Contents of "services.json" in the installation's resources. */
export interface ServiceAddresses {
  clientId: string;
  /** Sent when tokens are refreshed, if the account service requires one. */
  clientSecret?: string;
  redirectUri: string;
  userScope: string;
  skillScope: string;
  /** Theme gateways of test environments, as "host" or "host:port", that may receive the access token too. */
  themeGatewayHosts?: string[];
  zones: Record<AccessZone, ZoneAddresses>;
}
