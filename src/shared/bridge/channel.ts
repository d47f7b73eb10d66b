/** What the user's phone sees of this computer. */
export interface ChannelOperations {
  getHostname(): Promise<string>;
  /** Empty: the phone shows the host name. */
  getDeviceName(): Promise<string>;
  setDeviceName(name: string): Promise<void>;
  getKeepAwake(): Promise<boolean>;
  setKeepAwake(keepAwake: boolean): Promise<void>;
  /** Whether the phone may connect. */
  getMobileConnect(): Promise<boolean>;
  setMobileConnect(allow: boolean): Promise<void>;
}
