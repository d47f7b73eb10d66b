/*
 * Decides when work on a connector may start and lets it be cancelled. Running work sits in one
 * set, tagged with connector, kind and session epoch; `track` adds and removes it, and the other
 * methods search the set. An operation first gives way to an unbind, then waits for work that
 * nobody asked for, and is refused if another lifecycle operation runs. The session is asserted
 * after each wait, so a result never outlives the sign-in it belongs to.
 */
import type { Log } from '#core/base';
import { connectorIsPublic, validConnectorId } from '#shared/connectors/ids';
import { ZarnError } from '#shared/lib/errors';
import { ConnectorLifecycleError, refuse } from '../errors.ts';
import type { ConnectorSession } from './layout.ts';
import type { Sessions } from './sessions.ts';

/**
 * "background" is a lifecycle operation that nobody asked for, and "check" one that looks for an update. Any other
 * operation waits until the former has ended, and cancels the latter. Until then it is "waiting".
 */
type WorkKind = 'lifecycle' | 'background' | 'check' | 'waiting' | 'invocation' | 'unbind';

/**
 * `ended` resolves whether the work succeeds or fails, and never rejects, so others can wait for
 * it without handling its errors.
 */
interface Work {
  kind: WorkKind;
  id: string;
  epoch: number;
  controller: AbortController;
  ended: Promise<void>;
}

const cancelled = () => new ZarnError('连接器操作已取消', 'CONNECTOR_CANCELLED');

export function assertPublic(id: string): void {
  if (!connectorIsPublic(id)) refuse('该连接器不可用');
}

/** Knows all running work, so that it can be cancelled, and admits one lifecycle operation per connector. */
export class OperationGate {
  readonly #sessions: Sessions;
  readonly #log: Pick<Log, 'warn'>;
  readonly #running = new Set<Work>();

  constructor(sessions: Sessions, log: Pick<Log, 'warn'>) {
    this.#sessions = sessions;
    this.#log = log;
  }

  isRunning(session: ConnectorSession, id: string, ...kinds: WorkKind[]): boolean {
    return kinds.some((kind) => this.#find(session, id, kind));
  }

  async operation<T>(
    id: string,
    work: (session: ConnectorSession, signal: AbortSignal) => Promise<T>,
    kind: 'lifecycle' | 'background' | 'check' = 'lifecycle',
  ): Promise<T> {
    assertPublic(id);
    const session = this.#sessions.enter();
    const assertNotRevoking = () => this.isRunning(session, id, 'unbind') && refuse('连接器正在断开，请稍后重试');
    assertNotRevoking();
    const findUnasked = () => this.#find(session, id, 'check') ?? this.#find(session, id, 'background');
    // A loop, because other unasked work may have begun by the time the first has ended.
    for (let unasked = findUnasked(); unasked; unasked = findUnasked()) {
      const { ended, controller } = unasked;
      // A check is aborted for any other kind of operation, whereas a second check waits for the
      // first. Background work is never aborted here.
      if (unasked.kind === 'check' && kind !== 'check') controller.abort(cancelled());
      // Registering the wait as work lets `cancel` reach it. The signal doesn't cut the wait
      // short; the assertion fails once the other work has ended.
      await this.track(session, id, 'waiting', async (signal) => {
        await ended;
        this.#sessions.assert(session, signal);
      });
      // An unbind may have started during the wait.
      assertNotRevoking();
    }
    // Nothing is awaited between this check and the registration inside `track`, so two operations
    // can't both pass.
    if (this.isRunning(session, id, 'lifecycle')) throw new ZarnError('该连接器正在处理中', 'CONNECTOR_BUSY');

    return this.track(session, id, kind, async (signal) => {
      const result = await work(session, signal).catch((error: unknown) => {
        // Only the id and code are logged, because a message could carry details from the
        // connector.
        const code = error instanceof ConnectorLifecycleError ? error.code : 'CONNECTOR_OPERATION_FAILED';
        this.#log.warn(`[connectors] 操作失败 id=${id} code=${code}`);
        // If the session has ended or the work was cancelled, this throws that reason in place of
        // the error that resulted from it.
        this.#sessions.assert(session, signal);
        throw error;
      });
      // Withholds a result that arrives after a cancel or a sign-out.
      this.#sessions.assert(session, signal);
      return result;
    });
  }

  /** Registers work at once, and for as long as it runs. */
  async track<T>(
    { epoch }: ConnectorSession,
    id: string,
    kind: WorkKind,
    run: (signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    let end!: () => void;
    const ended = new Promise<void>((resolve) => (end = resolve));
    const work = { kind, id, epoch, controller: new AbortController(), ended };
    this.#running.add(work);
    try {
      return await run(work.controller.signal);
    } finally {
      // Removed before `end` is called, so whoever was waiting no longer finds this work.
      this.#running.delete(work);
      end();
    }
  }

  /** Aborts the connector's operations and commands, and waits until they have ended. */
  async cancel(id: string): Promise<void> {
    if (!validConnectorId(id)) refuse('连接器 id 无效');
    // An unbind is left running. Any other tracked work must not await a cancel of its own
    // connector, since it would be waiting for itself.
    const affected = [...this.#running].filter((work) => work.id === id && work.kind !== 'unbind');
    for (const { controller } of affected) controller.abort(cancelled());
    await Promise.all(affected.map(({ ended }) => ended));
  }

  abortAll(): void {
    // Includes unbinds, covers all connectors, and doesn't wait for the work to end.
    for (const { controller } of this.#running) controller.abort(cancelled());
  }

  #find({ epoch }: ConnectorSession, id: string, kind: WorkKind): Work | undefined {
    // Comparing epochs keeps work left over from an earlier session from blocking the current one.
    return [...this.#running].find((work) => work.epoch === epoch && work.id === id && work.kind === kind);
  }
}
