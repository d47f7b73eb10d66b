import { hostname } from 'node:os';
import type { AreaHandlers } from '#shared/bridge/contract';
import type { ChannelSettings } from './channel-settings.ts';
import type { KeepAwake } from './keep-awake.ts';

export function createChannelHandlers(
  channel: ChannelSettings,
  awake: Pick<KeepAwake, 'isActive' | 'confirm'>,
): AreaHandlers<'channel'> {
  return {
    getHostname: () => hostname(),
    getDeviceName: () => channel.getDeviceName(),
    setDeviceName: (name) => channel.setDeviceName(name),
    getKeepAwake: () => channel.getKeepAwake() && awake.isActive,
    async setKeepAwake(keepAwake) {
      await channel.setKeepAwake(keepAwake);
      if (!keepAwake) return;
      try {
        await awake.confirm();
      } catch (error) {
        await channel.setKeepAwake(false);
        throw error;
      }
    },
    getMobileConnect: () => channel.getAllowMobileConnect(),
    setMobileConnect: (allow) => channel.setAllowMobileConnect(allow),
  };
}
