import type { Log } from '#core/base';
import type { PermissionProfile } from '#shared/chat/permission';
import { errorMessage } from '#shared/lib/errors';
import type { RezuveVovizClient } from '../link/client.ts';

const RELOAD_PERMISSIONS_TIMEOUT_MS = 15_000;

/** Keeps the agent to the profiles of what it is at work on. */
export interface TurnPermissions {
  /** Puts the profile in force. True: the agent has to read its permissions again. */
  begin(runId: string, profile: PermissionProfile): Promise<boolean>;
  end(runId: string): Promise<boolean>;
}

export interface AgentPermissionsDeps {
  client: Pick<RezuveVovizClient, 'request' | 'isConnected'>;
  permissions: TurnPermissions;
  log: Log;
}

export class AgentPermissions {
  readonly #deps: AgentPermissionsDeps;

  constructor(deps: AgentPermissionsDeps) {
    this.#deps = deps;
  }

  /** Fails when the profile could not be put in force. */
  async begin(runId: string, profile: PermissionProfile): Promise<void> {
    if (await this.#deps.permissions.begin(runId, profile)) await this.#reload();
  }

  /** Never fails: then the stricter profile stays in force, and the writer has logged why. */
  async end(runId: string): Promise<void> {
    const isChanged = await this.#deps.permissions.end(runId).catch(() => false);
    if (isChanged) await this.#reload();
  }

  async #reload(): Promise<void> {
    const { client, log } = this.#deps;
    // An agent that starts reads them anyway.
    if (!client.isConnected()) return;
    try {
      await client.request('agent.reload_config', { reload_scopes: ['permissions'] }, RELOAD_PERMISSIONS_TIMEOUT_MS);
    } catch (error) {
      log.warn(`[permission] agent.reload_config 失败（yaml 已落盘，下次权限检查读盘兜底）: ${errorMessage(error)}`);
    }
  }
}
