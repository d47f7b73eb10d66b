import { operation } from './define.ts';

/** Settings for connecting the user's phone to this computer. */
export const channel = {
  getHostname: operation<() => Promise<string>>(),
  /** When empty, the phone shows the host name. */
  getDeviceName: operation<() => Promise<string>>(),
  setDeviceName: operation<(name: string) => Promise<void>>(),
  getKeepAwake: operation<() => Promise<boolean>>(),
  setKeepAwake: operation<(keepAwake: boolean) => Promise<void>>(),
  /** Whether the phone may connect. */
  getMobileConnect: operation<() => Promise<boolean>>(),
  setMobileConnect: operation<(allow: boolean) => Promise<void>>(),
};
