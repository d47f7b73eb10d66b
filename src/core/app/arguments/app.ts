import type { AccessZone } from '#shared/account/account';
import { checkedByHandler, defineArguments, flag, text } from './define.ts';

export const app = defineArguments('app', () => ({
  setAccessZone: [checkedByHandler<AccessZone>()],
  setAutoLaunch: [flag],
  setTelemetryEnabled: [flag],
  openExternal: [text],
}));
