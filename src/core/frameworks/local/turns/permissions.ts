import type { Log } from '#core/base';
import type { PermissionProfile } from '#shared/chat/permission';
import { errorMessage } from '#shared/lib/errors';
import type { RezuveVovizClient } from '../link/client.ts';

const RELOAD_PERMISSIONS_TIMEOUT_MS = 15_000;

/** Applies the permission profiles of the running turns. */
export interface TurnPermissions {
  /** Applies the profile. Resolves to true if the agent has to reload its permissions. */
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

  /** Rejects if the profile could not be applied. */
  async begin(runId: string, profile: PermissionProfile): Promise<void> {
    if (await this.#deps.permissions.begin(runId, profile)) await this.#reload();
  }

  /** Never rejects. On failure the stricter profile stays active, and the config writer logs the error. */
  async end(runId: string): Promise<void> {
    const isChanged = await this.#deps.permissions.end(runId).catch(() => false);
    if (isChanged) await this.#reload();
  }

  async #reload(): Promise<void> {
    const { client, log } = this.#deps;
    // The agent reads its permissions on startup anyway.
    if (!client.isConnected()) return;
    try {
      await client.request('agent.reload_config', { reload_scopes: ['permissions'] }, RELOAD_PERMISSIONS_TIMEOUT_MS);
    } catch (error) {
      log.warn(`[permission] agent.reload_config 失败（yaml 已落盘，下次权限检查读盘兜底）: ${errorMessage(error)}`);
    }
  }
}
