import * as z from 'zod/mini';
import type { DockCommandResponse, DockRegistryReport } from '#shared/dock/commands';
import { checkedByHandler, defineArguments } from './define.ts';

export const dock = defineArguments('dock', () => ({
  watchFiles: [z.object({ paths: z.array(checkedByHandler<string>()) })],
  setPluginEnabled: [checkedByHandler<{ id: string; enabled: boolean; skills: string[] }>()],
  reportRegistry: [checkedByHandler<DockRegistryReport>()],
  executeResult: [checkedByHandler<DockCommandResponse>()],
}));
