import { hostname } from 'node:os';
import type { AreaHandlers } from '#shared/bridge/contract';
import type { ChannelSettings } from './channel-settings.ts';
import type { KeepAwake } from './keep-awake.ts';

export function createChannelHandlers(channel: ChannelSettings, awake: KeepAwake): AreaHandlers<'channel'> {
  return {
    getHostname: () => hostname(),
    getDeviceName: () => channel.getDeviceName(),
    setDeviceName: (name) => channel.setDeviceName(name),
    getKeepAwake: () => channel.getKeepAwake(),
    async setKeepAwake(keepAwake) {
      await channel.setKeepAwake(keepAwake);
      awake.set(keepAwake);
    },
    getMobileConnect: () => channel.getAllowMobileConnect(),
    setMobileConnect: (allow) => channel.setAllowMobileConnect(allow),
  };
}
