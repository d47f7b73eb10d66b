import { fieldsOf, isFields, textOf } from '#shared/lib/fields';

/** Contents of "cloud-relay.json". Contains no secrets. */
export interface RelaySettings {
  /** Whether the phone channel is enabled. */
  enabled: boolean;
  /** This and `fileUploadUrl` default to the addresses of the current access zone. */
  wsUrl?: string;
  fileUploadUrl?: string;
  /** Prevents sign-in from enabling the channel automatically. */
  channelDisabledByUser?: true;
  allowMobileConnect?: boolean;
  /** The name shown on the phone. Defaults to the host name. */
  deviceName?: string;
  keepAwake?: boolean;
  cloudChat?: { url: string };
}

export const MAX_DEVICE_NAME = 50;

const ADDRESS = /^(\w+):\/\/[\w.~:/?#@!$&()*+,;=%-]{1,300}$/;
export const HTTP = ['http', 'https'];
export const HTTP_AND_WS = ['ws', 'wss', ...HTTP];

/** An empty address is valid and selects the default. */
export function isRelayAddress(text: string, schemes: string[]): boolean {
  return text === '' || schemes.includes(ADDRESS.exec(text)?.[1] ?? '');
}

/** Keeps the valid fields of a stored record. Drops default addresses so that they follow the access zone. */
export function parseRelaySettings(value: unknown, defaultAddresses: string[]): RelaySettings | undefined {
  if (!isFields(value)) return undefined;
  const text = (field: unknown) => textOf(field) ?? '';
  const flag = (field: unknown) => (typeof field === 'boolean' ? field : undefined);
  const address = (field: unknown) => (defaultAddresses.includes(text(field)) ? '' : text(field));
  const chat = text(fieldsOf(value.cloudChat).url);
  return omitEmpty({
    enabled: value.enabled === true,
    wsUrl: address(value.wsUrl),
    fileUploadUrl: address(value.fileUploadUrl),
    channelDisabledByUser: value.channelDisabledByUser === true || undefined,
    allowMobileConnect: flag(value.allowMobileConnect),
    deviceName: text(value.deviceName).slice(0, MAX_DEVICE_NAME),
    keepAwake: flag(value.keepAwake),
    cloudChat: chat ? { url: chat } : undefined,
  });
}

/** Removes undefined and empty values. */
export function omitEmpty(settings: { [K in keyof RelaySettings]: RelaySettings[K] | undefined }): RelaySettings {
  return Object.fromEntries(
    Object.entries(settings).filter(([, value]) => value !== undefined && value !== ''),
  ) as unknown as RelaySettings;
}
