import { join } from 'node:path';
import { formatError, type Log, readJsonFile, writeFileAtomic } from '#core/base';
import { isFields, itemsOf } from '#shared/lib/fields';
import type { ReportFinalTurnInput, ReportTurnInput } from './types.ts';

type Outcome = Pick<ReportFinalTurnInput, 'ok' | 'text'>;
/** Has an outcome if the turn has ended, but the report of its end hasn't gone out. */
export type UnfinishedTurn = ReportTurnInput & { syncInteractionId: string } & Partial<Outcome>;
type StoredTurn = Omit<UnfinishedTurn, 'runId'> & { interactionId: string };

/** One user's turns whose end the cloud doesn't know yet. The next run reports it if this one can't. */
export class UnfinishedTurns {
  readonly #path: string;
  readonly #log: Pick<Log, 'warn'>;
  readonly #turns = new Map<string, UnfinishedTurn>();
  /** The ids of the turns that an earlier run has left. */
  readonly #interrupted = new Set<string>();
  #isClosed = false;
  #lastWrite = Promise.resolve();

  constructor(userRoot: string, log: Pick<Log, 'warn'>) {
    this.#path = join(userRoot, 'unfinished-reports.json');
    this.#log = log;
  }

  /** Never rejects. */
  async load(): Promise<void> {
    const parse = (value: unknown): object[] | undefined => (isFields(value) ? itemsOf(value.turns) : undefined);
    const stored = await readJsonFile(this.#path, parse).catch((error: unknown) =>
      this.#log.warn(`未结束的上报读取失败: ${formatError(error)}`),
    );
    for (const { interactionId: runId, ...rest } of (stored ?? []).filter(isTurn)) {
      const turn = { ...rest, runId };
      this.#turns.set(turn.syncInteractionId, turn);
      this.#interrupted.add(turn.syncInteractionId);
    }
  }

  /** Returns the turns of an earlier run that this one hasn't ended yet. */
  listInterrupted(): UnfinishedTurn[] {
    return [...this.#turns.values()].filter((turn) => this.#interrupted.has(turn.syncInteractionId));
  }

  listEnded(): (UnfinishedTurn & Outcome)[] {
    return [...this.#turns.values()].filter(
      (turn): turn is UnfinishedTurn & Outcome =>
        turn.ok !== undefined && !this.#interrupted.has(turn.syncInteractionId),
    );
  }

  has(syncInteractionId: string): boolean {
    return this.#turns.has(syncInteractionId);
  }

  add(turn: UnfinishedTurn): void {
    this.#turns.set(turn.syncInteractionId, turn);
    this.#save();
  }

  end(syncInteractionId: string, outcome: Outcome): void {
    this.#interrupted.delete(syncInteractionId);
    this.#change((turn) => turn.syncInteractionId === syncInteractionId, outcome);
  }

  /** A report carries the conversation's title, and an old one would undo the rename. */
  rename(conversationId: string, title: string): void {
    this.#change((turn) => turn.conversationId === conversationId, { title });
  }

  delete(syncInteractionId: string): void {
    if (this.#turns.delete(syncInteractionId)) this.#save();
  }

  /** Waits for the last write and ignores later ones, because the user's folder may be deleted next. */
  close(): Promise<void> {
    this.#isClosed = true;
    return this.#lastWrite;
  }

  #change(isAffected: (turn: UnfinishedTurn) => boolean, changes: Partial<UnfinishedTurn>): void {
    const affected = [...this.#turns.values()].filter(isAffected);
    for (const turn of affected) this.#turns.set(turn.syncInteractionId, { ...turn, ...changes });
    if (affected.length > 0) this.#save();
  }

  #save(): void {
    if (this.#isClosed) return;
    const turns = [...this.#turns.values()].map(({ runId, ...turn }): StoredTurn => ({
      ...turn,
      interactionId: runId,
    }));
    this.#lastWrite = writeFileAtomic(this.#path, JSON.stringify({ turns })).catch((error: unknown) =>
      this.#log.warn(`未结束的上报保存失败: ${formatError(error)}`),
    );
  }
}

function isTurn(value: object): value is StoredTurn {
  const { conversationId, interactionId, syncInteractionId, query } = value as Partial<StoredTurn>;
  return [conversationId, interactionId, syncInteractionId, query].every((text) => typeof text === 'string');
}
