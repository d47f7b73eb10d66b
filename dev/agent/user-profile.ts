/*
 * Keeps what the agent knows of the user in one state file, served both to method calls by name
 * and as text for the system prompt. Notes are the lines of a single string, so adding, counting
 * and clearing them all work on that string.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { ZarnError } from '#shared/lib/errors';
import { StateFile } from './state-file.ts';

interface Remembered {
  enabled: boolean;
  userMd: string;
  memoryMd: string;
}

/** Stores what the agent remembers about the user across conversations. */
export class UserProfile {
  readonly #profile: StateFile<Remembered>;

  constructor(workspace: string) {
    this.#profile = new StateFile(join(workspace, 'agent/memory.json'), { enabled: true, userMd: '', memoryMd: '' });
  }

  readonly methods = {
    'memory.profile.settings.get': () => ({ enabled: this.#profile.read().enabled }),
    'memory.profile.settings.set': ({ enabled }: { enabled?: boolean }) => {
      // Anything but a literal true, including a missing field, switches memory off. Passing just
      // this field relies on the state file keeping the others.
      this.#profile.write({ enabled: enabled === true });
      return { enabled: enabled === true };
    },
    'memory.profile.get': () => {
      const { userMd, memoryMd } = this.#profile.read();
      return { payload: { userMd, memoryMd }, meta: {} };
    },
    'memory.profile.reset': () => {
      // Must be counted before the write empties the notes. The on/off setting is not reset.
      const memoryRows = this.#lines().length;
      this.#profile.write({ userMd: '', memoryMd: '' });
      return { cleared: true, memoryRows, stateRows: 1, indexRows: 0, securityRows: 0, failedRows: 0 };
    },
    'memory.profile.modify': ({ instruction = '' }: { instruction?: string }) => {
      if (!instruction.trim()) throw new ZarnError('没有要记住的内容', 'BAD_REQUEST');
      // With "- likes tea" stored, the instruction " uses metric " yields "- likes tea\n- uses
      // metric".
      this.#profile.write({ userMd: [...this.#lines(), `- ${instruction.trim()}`].join('\n') });
      return { atomIds: [randomUUID()], storeCompleted: true, triggerAttempted: true, triggerCompleted: true };
    },
  };

  /** Returns the profile's section of the system prompt. */
  describe(): string {
    // Switching memory off hides the notes from the prompt but leaves them stored.
    const { enabled, userMd } = this.#profile.read();
    return enabled && userMd ? `What you know of the user:\n${userMd}` : '';
  }

  #lines(): string[] {
    return this.#profile.read().userMd.split('\n').filter(Boolean);
  }
}
