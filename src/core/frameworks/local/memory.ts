import { type Log, formatError } from '#core/base';
import type { MemoryModifyResult, MemoryProfile, MemoryResetResult, MemorySettings } from '#shared/agent/memory';
import { type Fields, fieldsOf, isFields, stringOf, textsOf } from '#shared/lib/fields';
import type { MemoryFacet } from '../contract.ts';
import { FrameworkError } from '../errors.ts';
import type { AgentRequest } from './link/client.ts';

/** The agent may take long to rewrite its memory. */
const UNLIMITED_MS = 0;
const NO_PROJECT_FILTER = { status: 'invalid_result', projectId: '', sceneCount: 0 };

/** The agent's memory of the user. */
export class AgentMemory implements MemoryFacet {
  readonly #request: AgentRequest;
  readonly #log: Log;

  constructor(request: AgentRequest, log: Log) {
    this.#request = request;
    this.#log = log;
  }

  async getSettings(): Promise<MemorySettings> {
    return settingsOf(await this.#run('getSettings', 'memory.profile.settings.get'));
  }

  async setSettings(enabled: boolean): Promise<MemorySettings> {
    return settingsOf(await this.#run('setSettings', 'memory.profile.settings.set', { enabled }));
  }

  async getProfile(): Promise<MemoryProfile> {
    const reply = await this.#run('getProfile', 'memory.profile.get');
    const { userMd, memoryMd } = fieldsOf(reply.payload);
    const { project_id, projectFilter } = fieldsOf(reply.meta);
    return {
      payload: { userMd: stringOf(userMd) ?? '', memoryMd: stringOf(memoryMd) ?? '' },
      meta: {
        project_id: fieldsOf(project_id),
        projectFilter: isFields(projectFilter) ? projectFilter : NO_PROJECT_FILTER,
      },
    };
  }

  async resetProfile(): Promise<MemoryResetResult> {
    const result = await this.#run('resetProfile', 'memory.profile.reset', {}, UNLIMITED_MS);
    if (isMemoryResetResult(result)) return result;
    throw new FrameworkError('记忆重置结果无效或未完成', 'MEMORY_OPERATION_FAILED');
  }

  async modifyProfile({ instruction }: { instruction: string }): Promise<MemoryModifyResult> {
    const reply = await this.#run('modifyProfile', 'memory.profile.modify', { instruction }, UNLIMITED_MS);
    return {
      atomIds: textsOf(reply.atomIds),
      storeCompleted: reply.storeCompleted === true,
      triggerAttempted: reply.triggerAttempted === true,
      triggerCompleted: reply.triggerCompleted === true,
      slotNames: 'global',
    };
  }

  async #run(operation: keyof MemoryFacet, ...call: Parameters<AgentRequest>): Promise<Fields> {
    try {
      return await this.#request(...call);
    } catch (error) {
      this.#log.warn(`[memory] ${operation} ERR ${formatError(error)}`);
      throw error;
    }
  }
}

/** Whether the result confirms that everything was cleared. */
function isMemoryResetResult(value: unknown): value is MemoryResetResult {
  const { cleared, memoryRows, stateRows, indexRows, securityRows, failedRows } = fieldsOf(value);
  const counts = [memoryRows, stateRows, indexRows, securityRows];
  return (
    cleared === true && failedRows === 0 && counts.every((rows) => Number.isSafeInteger(rows) && Number(rows) >= 0)
  );
}

function settingsOf({ enabled }: Fields): MemorySettings {
  return { enabled: enabled === true };
}
