import type { ServiceAddresses, ZoneAddresses } from '#core/base';

/** The current access zone's service URLs, plus the application's client settings. */
export type AccountServices = Omit<ServiceAddresses, 'zones'> & ZoneAddresses;

/** A service's WebSocket and HTTP addresses have the same origin. */
export function originOf(url: string): string {
  return URL.parse(url.replace(/^ws/i, 'http'))?.origin ?? '';
}

/** Pages for a browser, and services that others may run. */
const WITHOUT_CREDENTIAL = ['authorize', 'checkout', 'complainCenter', 'plantUml'];

/** The origins of the services that take the account's credential, in all access zones. */
export function serviceOrigins({ zones }: Pick<ServiceAddresses, 'zones'>): ReadonlySet<string> {
  const addresses = Object.values(zones).flatMap((zone) => Object.entries({ ...zone, ...zone.billing }));
  return new Set(
    addresses.flatMap(([name, address]) =>
      typeof address === 'string' && !WITHOUT_CREDENTIAL.includes(name) ? originOf(address) || [] : [],
    ),
  );
}
