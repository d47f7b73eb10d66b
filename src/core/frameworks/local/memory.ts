import { type Log, formatError } from '#core/base';
import type { MemoryModifyResult, MemoryProfile, MemoryResetResult, MemorySettings } from '#shared/agent/memory';
import { type Fields, fieldsOf, isFields, textsOf } from '#shared/lib/fields';
import type { MemoryFacet } from '../contract.ts';
import { FrameworkError } from '../errors.ts';
import type { AgentRequest } from './link/client.ts';

/** Memory operations have no time limit. This is the longest delay a timer supports. */
const UNLIMITED_MS = 2 ** 31 - 1;
const NO_PROJECT_FILTER = { status: 'invalid_result', projectId: '', sceneCount: 0 };

/** The agent's memory of the user. */
export class AgentMemory implements MemoryFacet {
  readonly #request: AgentRequest;

  constructor(request: AgentRequest, log: Log) {
    this.#request = async (method, ...call) => {
      try {
        return await request(method, ...call);
      } catch (error) {
        log.warn(`[memory] ${method} ERR ${formatError(error)}`);
        throw error;
      }
    };
  }

  async getSettings(): Promise<MemorySettings> {
    return settingsOf(await this.#request('memory.profile.settings.get'));
  }

  async setSettings(enabled: boolean): Promise<MemorySettings> {
    return settingsOf(await this.#request('memory.profile.settings.set', { enabled }));
  }

  async getProfile(): Promise<MemoryProfile> {
    const reply = await this.#request('memory.profile.get');
    const { userMd, memoryMd } = fieldsOf(reply.payload);
    const { project_id, projectFilter } = fieldsOf(reply.meta);
    return {
      payload: { userMd: stringOrEmpty(userMd), memoryMd: stringOrEmpty(memoryMd) },
      meta: {
        project_id: fieldsOf(project_id),
        projectFilter: isFields(projectFilter) ? projectFilter : NO_PROJECT_FILTER,
      },
    };
  }

  async resetProfile(): Promise<MemoryResetResult> {
    const result = await this.#request('memory.profile.reset', {}, UNLIMITED_MS);
    if (isMemoryResetResult(result)) return result;
    throw new FrameworkError('记忆重置结果无效或未完成', 'MEMORY_OPERATION_FAILED');
  }

  async modifyProfile({ instruction }: { instruction: string }): Promise<MemoryModifyResult> {
    const reply = await this.#request('memory.profile.modify', { instruction }, UNLIMITED_MS);
    return {
      atomIds: textsOf(reply.atomIds),
      storeCompleted: reply.storeCompleted === true,
      triggerAttempted: reply.triggerAttempted === true,
      triggerCompleted: reply.triggerCompleted === true,
      slotNames: 'global',
    };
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

function stringOrEmpty(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
