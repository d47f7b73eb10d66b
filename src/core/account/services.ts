import type { ServiceAddresses, ZoneAddresses } from '#core/base';

/** The services of the access zone in force, and how the application is known to them. */
export type AccountServices = Omit<ServiceAddresses, 'zones'> & ZoneAddresses;
