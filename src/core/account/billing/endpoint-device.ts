/*
 * Builds the device description sent with each task-status report. Only the device ID, version and
 * time fields vary; the rest is constant.
 */
import { formatTimestamp, twoDigits } from '#shared/lib/format-time';

const DEFAULT_ENDPOINT_PRD_VER = '1.0.0';

/** Device description for the task-status service, which treats every client as a phone. */
export interface EndpointDevice {
  deviceId: string;
  prdVer: string;
  phoneType: string;
  deviceType: number;
  deviceCharacteristics: string;
  screenOrientation: string;
  brand: string;
  manufacturer: string;
  romVer: string;
  osvlApiVersion: string;
  timezone: string;
  localTime: string;
  time: string;
  osType: string;
}

/**
 * Blank IDs and versions get fallbacks. One `now` feeds all time fields, so they describe the same
 * instant.
 */
export function buildEndpointDevice(
  deviceId: string,
  { now = new Date(), prdVer = '' }: { now?: Date; prdVer?: string } = {},
): EndpointDevice {
  return {
    deviceId: deviceId.trim() || 'unknown-device',
    prdVer: prdVer.trim() || DEFAULT_ENDPOINT_PRD_VER,
    phoneType: 'KRVPD-47B',
    deviceType: 0,
    deviceCharacteristics: 'phone',
    screenOrientation: 'vertical',
    brand: 'QUENDRA',
    manufacturer: 'QUENDRA',
    romVer: 'OpenSelvane-6.1.1.35(Beta1)',
    osvlApiVersion: 'OpenSelvane-6.1.1.35(Beta1)',
    timezone: formatTimezone(-now.getTimezoneOffset()),
    localTime: String(now.getTime()),
    time: formatTimestamp(now),
    osType: 'Tarq',
  };
}

/**
 * Takes minutes ahead of UTC, the negated `getTimezoneOffset()`. The sign is split off first
 * because flooring a negative value would round away from zero: -210 gives 3 hours and 30 minutes,
 * hence `GMT-03:30`.
 */
function formatTimezone(minutesAhead: number): string {
  const minutes = Math.abs(minutesAhead);
  return `GMT${minutesAhead < 0 ? '-' : '+'}${twoDigits(Math.floor(minutes / 60))}:${twoDigits(minutes % 60)}`;
}
