import { join } from 'node:path';
import { type Log, formatError, readTextFile, writeFileAtomic } from '#core/base';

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

/** One user's open turns, at most one per conversation. Saved to a file to survive a crash. */
export class OpenInteractions {
  readonly #file: string;
  readonly #log: Pick<Log, 'warn'>;
  readonly #open = new Map<string, BillingInteraction>();
  /** Turns that a previous run left open. */
  #orphaned: BillingInteraction[] = [];

  constructor(userRoot: string, log: Pick<Log, 'warn'>) {
    this.#file = join(userRoot, 'billing-inflight.json');
    this.#log = log;
  }

  async load(): Promise<void> {
    try {
      this.#orphaned = parseInteractions((await readTextFile(this.#file)) ?? '{}');
    } catch (error) {
      this.#log.warn(`[billing] inflight 读取失败（按无残留处理）: ${formatError(error)}`);
    }
  }

  get size(): number {
    return this.#open.size;
  }

  get orphaned(): readonly BillingInteraction[] {
    return this.#orphaned;
  }

  of(conversationId: string): BillingInteraction | undefined {
    return this.#open.get(conversationId);
  }

  withId(interactionId: string): BillingInteraction | undefined {
    return [...this.#open.values()].find((interaction) => interaction.interactionId === interactionId);
  }

  add(interaction: BillingInteraction): Promise<void> {
    this.#open.set(interaction.conversationId, interaction);
    return this.#save();
  }

  remove(interaction: BillingInteraction): Promise<void> {
    if (this.of(interaction.conversationId) === interaction) this.#open.delete(interaction.conversationId);
    this.#orphaned = this.#orphaned.filter((entry) => entry !== interaction);
    return this.#save();
  }

  async #save(): Promise<void> {
    const interactions = [...this.#orphaned, ...this.#open.values()];
    try {
      await writeFileAtomic(this.#file, JSON.stringify({ interactions }, null, 2));
    } catch (error) {
      this.#log.warn(`[billing] inflight 落盘失败: ${formatError(error)}`);
    }
  }
}

function parseInteractions(text: string): BillingInteraction[] {
  const { interactions } = Object(JSON.parse(text)) as { interactions?: unknown };
  if (!Array.isArray(interactions)) return [];
  return (interactions as (Partial<BillingInteraction> | null)[])
    .filter((entry) => typeof entry?.conversationId === 'string' && typeof entry.interactionId === 'string')
    .map((entry) => ({ ...(entry as BillingInteraction), requestFrom: entry?.requestFrom || 'pelvoDevu' }));
}
