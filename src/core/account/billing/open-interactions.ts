import { join } from 'node:path';
import { type Log, StateFile } from '#core/base';
import { isFields } from '#shared/lib/fields';

export type RequestSource = 'pelvoDevu' | 'openzarn';

/** A turn whose start was reported to the cloud but whose end was not yet. */
export interface BillingInteraction {
  conversationId: string;
  interactionId: string;
  kind: 'chat' | 'cron';
  requestFrom: RequestSource;
  traceId?: string;
  startedAt: number;
}

const FORMAT = {
  initial: (): readonly BillingInteraction[] => [],
  parse: (json: unknown) => (isFields(json) ? parseInteractions(json.interactions) : undefined),
  serialize: (interactions: readonly BillingInteraction[]) => JSON.stringify({ interactions }, null, 2),
};

/** One user's open turns. Saved to a file to survive a crash. */
export class OpenInteractions {
  /** Also has the turns that a previous run left open. */
  readonly #file: StateFile<readonly BillingInteraction[]>;
  readonly #open = new Map<string, BillingInteraction>();

  /** `onRecovered` is called if the file could be read only some time after `load`. */
  constructor(userRoot: string, log: Pick<Log, 'warn'>, onRecovered: () => void) {
    this.#file = new StateFile(join(userRoot, 'billing-inflight.json'), FORMAT, {
      log,
      readFailure: '[billing] inflight 读取失败（按无残留处理）',
      writeFailure: '[billing] inflight 落盘失败',
      onRecovered,
    });
  }

  async load(): Promise<void> {
    await this.#file.open();
  }

  close(): Promise<void> {
    return this.#file.close();
  }

  get size(): number {
    return this.#open.size;
  }

  /** The turns that a previous run left open. */
  get orphaned(): readonly BillingInteraction[] {
    const open = new Set(this.#open.values());
    return this.#file.state.filter((interaction) => !open.has(interaction));
  }

  get(interactionId: string): BillingInteraction | undefined {
    return this.#open.get(interactionId);
  }

  add(interaction: BillingInteraction): void {
    this.#open.set(interaction.interactionId, interaction);
    this.#file.note((interactions) => [...interactions, interaction]);
  }

  remove(interaction: BillingInteraction): void {
    this.#open.delete(interaction.interactionId);
    this.#file.note((interactions) => interactions.filter((other) => other !== interaction));
  }
}

function parseInteractions(stored: unknown): BillingInteraction[] {
  if (!Array.isArray(stored)) return [];
  return (stored as (Partial<BillingInteraction> | null)[])
    .filter((entry) => typeof entry?.conversationId === 'string' && typeof entry.interactionId === 'string')
    .map((entry) => ({ ...(entry as BillingInteraction), requestFrom: entry?.requestFrom || 'pelvoDevu' }));
}
