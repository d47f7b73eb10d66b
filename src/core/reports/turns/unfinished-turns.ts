import { join } from 'node:path';
import { type Log, StateFile } from '#core/base';
import { isFields, itemsOf } from '#shared/lib/fields';
import type { ReportFinalTurnInput, ReportTurnInput, ReportedTurn } from './types.ts';

type Outcome = Pick<ReportFinalTurnInput, 'ok' | 'aborted' | 'text' | 'artifacts'>;
/**
 * Has an outcome if the turn has ended, but the report of its end hasn't gone out. A turn that broke off with an earlier
 * run has no text.
 */
export type UnfinishedTurn = ReportTurnInput & { syncInteractionId: string } & Partial<Outcome>;

const FORMAT = {
  initial: (): readonly UnfinishedTurn[] => [],
  parse: (json: unknown) => (isFields(json) ? (itemsOf(json.turns) as object[]).filter(isTurn) : undefined),
  serialize: (turns: readonly UnfinishedTurn[]) => JSON.stringify({ turns }),
};

/** One user's turns whose end the cloud doesn't know yet. The next run reports it if this one can't. */
export class UnfinishedTurns {
  readonly #file: StateFile<readonly UnfinishedTurn[]>;
  /** The ids of the turns that this run has begun or ended. An earlier run has left the others. */
  readonly #own = new Set<string>();

  /** `onRecovered` is called if the file could be read only some time after `load`. */
  constructor(userRoot: string, log: Pick<Log, 'warn'>, onRecovered?: () => void) {
    const texts = { readFailure: '未结束的上报读取失败', writeFailure: '未结束的上报保存失败' };
    this.#file = new StateFile(join(userRoot, 'unfinished-reports.json'), FORMAT, { log, onRecovered, ...texts });
  }

  /** Never rejects. */
  async load(): Promise<void> {
    await this.#file.open();
  }

  /** Returns the turns of an earlier run that this one hasn't ended yet. */
  listInterrupted(): UnfinishedTurn[] {
    return this.#file.state.filter((turn) => !this.#own.has(turn.syncInteractionId));
  }

  listEnded(): (UnfinishedTurn & Outcome)[] {
    return this.#file.state.filter(
      (turn): turn is UnfinishedTurn & Outcome => turn.ok !== undefined && this.#own.has(turn.syncInteractionId),
    );
  }

  /** Returns the turns that an earlier run of this computer's agent broke off, each of them once. */
  takeBrokenOff(): UnfinishedTurn[] {
    const broken = this.listInterrupted().filter(({ ok, sandboxType }) => ok === undefined && sandboxType === 'local');
    const ids = new Set(broken.map(({ syncInteractionId }) => syncInteractionId));
    this.#change(({ syncInteractionId }) => ids.has(syncInteractionId), { ok: false });
    return broken;
  }

  find({ conversationId, runId }: ReportedTurn): UnfinishedTurn | undefined {
    return this.#file.state.findLast((turn) => turn.conversationId === conversationId && turn.runId === runId);
  }

  add(turn: UnfinishedTurn): void {
    this.#own.add(turn.syncInteractionId);
    this.#file.note((turns) => [...without(turns, turn.syncInteractionId), turn]);
  }

  end(syncInteractionId: string, outcome: Outcome): void {
    this.#own.add(syncInteractionId);
    this.#change((turn) => turn.syncInteractionId === syncInteractionId, outcome);
  }

  /** A report carries the conversation's title, and an old one would undo the rename. */
  rename(conversationId: string, title: string): void {
    this.#change((turn) => turn.conversationId === conversationId, { title });
  }

  delete(syncInteractionId: string): void {
    this.#own.delete(syncInteractionId);
    this.#file.note((turns) => without(turns, syncInteractionId));
  }

  /** Deletes a scheduled run that hasn't ended, so that the cloud doesn't know it yet. */
  deleteRun(conversationId: string): void {
    const isUnknown = (turn: UnfinishedTurn) =>
      turn.conversationId === conversationId && turn.type === 'scheduled' && turn.ok === undefined;
    this.#file.note((turns) => (turns.some(isUnknown) ? turns.filter((turn) => !isUnknown(turn)) : turns));
  }

  close(): Promise<void> {
    return this.#file.close();
  }

  #change(isAffected: (turn: UnfinishedTurn) => boolean, changes: Partial<UnfinishedTurn>): void {
    this.#file.note((turns) =>
      turns.some(isAffected) ? turns.map((turn) => (isAffected(turn) ? { ...turn, ...changes } : turn)) : turns,
    );
  }
}

/** Returns the same list if the turn isn't in it. */
function without(turns: readonly UnfinishedTurn[], syncInteractionId: string): readonly UnfinishedTurn[] {
  const others = turns.filter((turn) => turn.syncInteractionId !== syncInteractionId);
  return others.length < turns.length ? others : turns;
}

function isTurn(value: object): value is UnfinishedTurn {
  const { conversationId, runId, syncInteractionId, query } = value as Partial<UnfinishedTurn>;
  return [conversationId, runId, syncInteractionId, query].every((text) => typeof text === 'string');
}
