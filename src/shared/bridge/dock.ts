import type { DockCommandRequest, DockCommandResponse, DockRegistryReport } from '../dock/commands.ts';
import { operation, push } from './define.ts';

export const dock = {
  /** Replaces the set of watched files. Each change is pushed as `fileChanged`. */
  watchFiles: operation<(request: { paths: string[] }) => Promise<void>>(),
  /** Restores or removes the skills that come with a plug-in. */
  setPluginEnabled:
    operation<
      (request: {
        id: string;
        enabled: boolean;
        skills: string[];
      }) => Promise<{ ok: true } | { ok: false; error: string }>
    >(),
  /** Replaces the core's copy of the tabs and commands that the agent may use. */
  reportRegistry: operation<(report: DockRegistryReport) => Promise<void>>(),
  /** Responds to an `executePush`. */
  executeResult: operation<(response: DockCommandResponse) => Promise<void>>(),

  executePush: push<DockCommandRequest>(),
  fileChanged: push<{ path: string }>(),
};
