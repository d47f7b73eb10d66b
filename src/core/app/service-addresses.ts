import type { AccessZone } from '#shared/account';

/** Where the cloud services of one access zone are reached. */
export interface ZoneAddresses {
  authorize: string;
  token: string;
  tokenInfo: string;
  businessCredential: string;
  gatewayToken: string;
  modelApi: string;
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
