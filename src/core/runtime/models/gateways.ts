import { BlockList, isIP } from 'node:net';
import type { AccessZone } from '#shared/account/account';

const PRIVATE_NETWORKS = new BlockList();
PRIVATE_NETWORKS.addSubnet('127.0.0.0', 8);
PRIVATE_NETWORKS.addSubnet('10.0.0.0', 8);
PRIVATE_NETWORKS.addSubnet('172.16.0.0', 12);
PRIVATE_NETWORKS.addSubnet('192.168.0.0', 16);
PRIVATE_NETWORKS.addAddress('::1', 'ipv6');
PRIVATE_NETWORKS.addSubnet('fc00::', 7, 'ipv6');

function isPrivateHost(hostname: string): boolean {
  const host = hostname.replace(/^\[|\]$/g, '');
  if (host === 'localhost') return true;
  const family = isIP(host);
  return family !== 0 && PRIVATE_NETWORKS.check(host, family === 6 ? 'ipv6' : 'ipv4');
}

/** The cloud's model gateways, one per access zone. */
export class ModelGateways {
  readonly #bases: Record<AccessZone, string>;
  readonly #zone: () => AccessZone;

  constructor(zones: Record<AccessZone, { modelApi: string }>, zone: () => AccessZone) {
    this.#bases = { prod: zones.prod.modelApi, green: zones.green.modelApi, blue: zones.blue.modelApi };
    this.#zone = zone;
  }

  /** The API base of the current access zone. */
  defaultBase(): string {
    return this.#bases[this.#zone()];
  }

  isDefaultBase(apiBase: string): boolean {
    return Object.values(this.#bases).includes(apiBase);
  }

  /** Compares origins, so a gateway's host name over plain HTTP doesn't match. */
  isGateway(apiBase: string): boolean {
    if (!URL.canParse(apiBase)) return false;
    const { origin } = new URL(apiBase);
    return Object.values(this.#bases).some((base) => new URL(base).origin === origin);
  }

  /** A gateway takes the account's credential, and a service on this computer or its network may need no key at all. */
  needsApiKey(apiBase: string): boolean {
    return !this.isGateway(apiBase) && !(URL.canParse(apiBase) && isPrivateHost(new URL(apiBase).hostname));
  }
}
