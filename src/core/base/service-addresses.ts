import * as z from 'zod/mini';

/** "localhost:8000" would be an address of the scheme "localhost". */
const url = z.url({ protocol: /^(?:https?|wss?)$/ });
/** An empty one counts as absent. */
const optionalUrl = z.pipe(
  z.transform((value) => value || undefined),
  z.optional(url),
);

/** Without it, no usage is reported. */
const analytics = z.object({
  script: url,
  /** The script's SHA-256 digest in lower-case hex. */
  scriptSha256: z.string(),
  report: url,
  idsite: z.string(),
});

const billing = z.object({
  taskStatus: url,
  privilegeQuery: url,
  orderOperate: url,
  membershipControl: url,
  /** The membership checkout page. Ends in a query string, so parameters can be appended. */
  checkout: url,
  /** Media ids whose records appear in a premium member's points history. */
  mediaIds: z.array(z.string()),
});

/** The cloud service URLs of one access zone. */
const zone = z.object({
  /** The id of this product in the zone's market, billing and cloud agent. */
  platformAgentId: z.string(),
  authorize: url,
  token: url,
  tokenInfo: url,
  businessCredential: url,
  gatewayToken: url,
  modelApi: url,
  /** Market endpoint that lists the models the account may use. */
  modelQuery: url,
  /** Base URL of the gallery, which lists skills, experts, quick actions and connectors. */
  market: optionalUrl,
  /** Base URLs of the services that the agent calls. */
  skillApi: url,
  fileUpload: url,
  /** Market endpoint that returns the update feed's URL. */
  updatePages: url,
  /** A WebSocket URL. */
  pluginChannel: url,
  /** WebSocket URL of the cloud's phone channel. Without it, no phone can reach this computer. */
  phoneRelay: optionalUrl,
  /** The cloud agent's WebSocket URL. The channel settings may override it. */
  cloudChat: optionalUrl,
  contentSafety: url,
  /** WebSocket URL of the service that stores the reported turns and serves the topics. */
  conversationReport: optionalUrl,
  /** The document that names the cloud drive's base URL, and the base URL to use without it. */
  driveConfig: optionalUrl,
  drive: optionalUrl,
  /** Base URL of the feedback service. */
  feedback: url,
  /** The page where users report answers. */
  complainCenter: url,
  billing,
  /** Base URL of a PlantUML server. Without it, such diagrams are shown as code. */
  plantUml: optionalUrl,
  /** Base URLs of the services that deploy themes to the account's devices, and that list those devices. */
  themeGateway: optionalUrl,
  deviceStatus: optionalUrl,
  analytics: z.optional(analytics),
});

/** Contents of "services.json" in the installation's resources. */
export const services = z.object({
  clientId: z.string(),
  /** Sent when tokens are refreshed, if the account service requires one. */
  clientSecret: z.optional(z.string()),
  redirectUri: z.string(),
  userScope: z.string(),
  skillScope: z.string(),
  /** Theme gateways of test environments, as "host" or "host:port", that may receive the access token too. */
  themeGatewayHosts: z.optional(z.array(z.string())),
  zones: z.object({ prod: zone, green: zone, blue: zone }),
});

export type ZoneAddresses = z.output<typeof zone>;
export type ServiceAddresses = z.output<typeof services>;
