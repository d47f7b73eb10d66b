import { defineArguments, flag, text } from './define.ts';

export const channel = defineArguments('channel', () => ({
  setDeviceName: [text],
  setKeepAwake: [flag],
  setMobileConnect: [flag],
}));
