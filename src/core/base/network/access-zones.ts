/*
 * Moves the address of a known cloud service to another zone by swapping its host and, where
 * needed, its scheme and port. Any of a service's hosts in the table identifies it, so an address
 * that was already moved can be moved on or back.
 */
import type { AccessZone } from '#shared/account/account';

/** A cloud service's host in each of the three zones. Missing hosts default to production. */
interface ServiceHosts {
  prod: string;
  domain?: string;
  ip?: string;
  /**
   * Switches http and ws to their secure forms outside green, and back to plain ones on green.
   */
  plainHttpOnGreen?: true;
}

const ZONE_HOST_TRIPLES: ServiceHosts[] = [
  { prod: 'account.pelvodevu.example', domain: 'account.blue.pelvodevu.example', ip: '192.0.2.10' },
  {
    prod: 'gateway.pelvodevu.example',
    domain: 'gateway.blue.pelvodevu.example',
    ip: '192.0.2.11',
    plainHttpOnGreen: true,
  },
  {
    prod: 'models.pelvodevu.example',
    domain: 'models.blue.pelvodevu.example',
    ip: '192.0.2.12',
    plainHttpOnGreen: true,
  },
  { prod: 'download.pelvodevu.example', ip: '192.0.2.13', plainHttpOnGreen: true },
];

const SECURE_SCHEMES: Record<string, string> = { http: 'https', ws: 'wss' };
const PLAIN_SCHEMES: Record<string, string> = { https: 'http', wss: 'ws' };

/** Rewrites a cloud service URL for the given zone. Other URLs are returned unchanged. */
export function applyAccessZoneToUrl(url: string, zone: AccessZone): string {
  // The user info runs to the last @ before the path, so a password may contain one.
  const [, scheme, userInfo, host, port, rest] =
    /^([a-z][a-z\d+.-]*):\/\/([^/?#]*@)?([^/?#]*?)(:[^:/?#]*)?([/?#][\s\S]*)?$/i.exec(url.trim()) ?? [];
  const wanted = host?.toLowerCase();
  // Without the check of wanted, an address that didn't match the pattern would find the download
  // entry, whose domain is undefined too.
  const service = ZONE_HOST_TRIPLES.find(({ prod, domain, ip }) => wanted && [prod, domain, ip].includes(wanted));
  if (!scheme || !service) return url;

  const hosts: Record<AccessZone, string | undefined> = { prod: service.prod, green: service.ip, blue: service.domain };
  const schemes = zone === 'green' ? PLAIN_SCHEMES : SECURE_SCHEMES;
  // A scheme without a counterpart in the map, such as ftp, is kept.
  const target = (service.plainHttpOnGreen && schemes[scheme.toLowerCase()]) || scheme;
  return `${target}://${userInfo ?? ''}${hosts[zone] ?? service.prod}${zone === 'prod' ? '' : (port ?? '')}${rest ?? ''}`;
}
