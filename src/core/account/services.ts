import type { ServiceAddresses, ZoneAddresses } from '#core/base';

/** The current access zone's service URLs, plus the application's client settings. */
export type AccountServices = Omit<ServiceAddresses, 'zones'> & ZoneAddresses;
