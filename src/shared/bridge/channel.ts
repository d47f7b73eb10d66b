import { operation } from './define.ts';

/** What the user's phone sees of this computer. */
export const channel = {
  getHostname: operation<() => Promise<string>>(),
  /** Empty: the phone shows the host name. */
  getDeviceName: operation<() => Promise<string>>(),
  setDeviceName: operation<(name: string) => Promise<void>>(),
  getKeepAwake: operation<() => Promise<boolean>>(),
  setKeepAwake: operation<(keepAwake: boolean) => Promise<void>>(),
  /** Whether the phone may connect. */
  getMobileConnect: operation<() => Promise<boolean>>(),
  setMobileConnect: operation<(allow: boolean) => Promise<void>>(),
};
