import { hostname } from 'node:os';
import type { AreaHandlers } from '#shared/bridge/contract';
import type { ChannelSettings } from './channel-settings.ts';

export function createChannelHandlers(channel: ChannelSettings): AreaHandlers<'channel'> {
  return {
    getHostname: () => hostname(),
    getDeviceName: () => channel.getDeviceName(),
    setDeviceName: (name) => channel.setDeviceName(name),
    getKeepAwake: () => channel.getKeepAwake(),
    setKeepAwake: (keepAwake) => channel.setKeepAwake(keepAwake),
    getMobileConnect: () => channel.getAllowMobileConnect(),
    setMobileConnect: (allow) => channel.setAllowMobileConnect(allow),
  };
}
