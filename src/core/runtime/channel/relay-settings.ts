import { fieldsOf, isFields, textOf } from '#shared/lib/fields';

/** What "cloud-relay.json" holds: nothing in it is secret. */
export interface RelaySettings {
  /** The phone channel is on. */
  enabled: boolean;
  /** Absent, as the upload address: the one of the access zone in force. */
  wsUrl?: string;
  fileUploadUrl?: string;
  /** From then on a login doesn't switch the channel on by itself. */
  channelDisabledByUser?: true;
  allowMobileConnect?: boolean;
  /** Absent: the phone shows the host name. */
  deviceName?: string;
  keepAwake?: boolean;
  cloudChat?: { url: string };
}

export const MAX_DEVICE_NAME = 50;

const ADDRESS = /^(\w+):\/\/[\w.~:/?#@!$&()*+,;=%-]{1,300}$/;
export const HTTP = ['http', 'https'];
export const HTTP_AND_WS = ['ws', 'wss', ...HTTP];

/** An empty address is fine: the default then serves. */
export function isRelayAddress(text: string, schemes: string[]): boolean {
  return text === '' || schemes.includes(ADDRESS.exec(text)?.[1] ?? '');
}

/** Takes of a stored record what is valid; a default address isn't kept, since it follows the access zone. */
export function parseRelaySettings(value: unknown, defaultAddresses: string[]): RelaySettings | undefined {
  if (!isFields(value)) return undefined;
  const text = (field: unknown) => textOf(field) ?? '';
  const flag = (field: unknown) => (typeof field === 'boolean' ? field : undefined);
  const address = (field: unknown) => (defaultAddresses.includes(text(field)) ? '' : text(field));
  const chat = text(fieldsOf(value.cloudChat).url);
  return tidy({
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

/** Leaves out what isn't set. */
export function tidy(settings: { [K in keyof RelaySettings]: RelaySettings[K] | undefined }): RelaySettings {
  return Object.fromEntries(
    Object.entries(settings).filter(([, value]) => value !== undefined && value !== ''),
  ) as unknown as RelaySettings;
}
