import { resolve } from 'node:path';
import { resolveDovrinSkillsDir } from '#core/skills';
import { KeyedQueue } from '#shared/lib/async';
import { ZarnError } from '#shared/lib/errors';
import { ConnectorActivationJournal } from '../activation/journal.ts';
import { refuse } from '../errors.ts';
import { atomicJson } from '../store/durable.ts';
import { type ConnectorSession, journalDir, registryFile } from './layout.ts';
import { type ConnectorRegistryEntry, readRegistry } from './registry.ts';

/** Tracks the login session, and is the only writer of the registry. */
export class Sessions {
  readonly #rootProvider: () => string | undefined;
  readonly #onChanged: () => void;
  /** The changes of one connector's entry, by root and id. */
  readonly #changes = new KeyedQueue();
  /** The root and id of each activation in progress. */
  readonly #transactions = new Map<string, { root: string; id: string }>();
  #recovered: string | undefined;
  #epoch = 0;

  constructor(rootProvider: () => string | undefined, onChanged: () => void) {
    this.#rootProvider = rootProvider;
    this.#onChanged = onChanged;
  }

  get epoch(): number {
    return this.#epoch;
  }

  get hasUser(): boolean {
    return Boolean(this.#rootProvider());
  }

  /** Completes or undoes the activations that were interrupted, and throws if it can't. */
  enter(): ConnectorSession {
    const session = { root: resolve(this.#rootProvider() || refuse('请先登录后使用连接器')), epoch: this.#epoch };
    this.#recover(session);
    return session;
  }

  end(): void {
    this.#epoch += 1;
  }

  /** Call it after every wait, so that no work of an ended session is written. */
  assert({ epoch }: ConnectorSession, signal?: AbortSignal): void {
    if (epoch !== this.#epoch) throw new ZarnError('登录会话已结束，请重新操作', 'CONNECTOR_SESSION_ENDED');
    signal?.throwIfAborted();
  }

  /**
   * Changes one entry, if there is one, and returns the result. It waits for the connector's running activation,
   * because recovery tells a committed activation by the entry being exactly what it wrote.
   */
  updateEntry(
    session: ConnectorSession,
    id: string,
    change: (entry: ConnectorRegistryEntry) => Partial<ConnectorRegistryEntry>,
  ): Promise<ConnectorRegistryEntry | undefined> {
    return this.#exclusively(session, id, () => {
      const entry = readRegistry(session).get(id);
      const next = entry && { ...entry, ...change(entry) };
      if (next) this.#write(session, id, next);
      return next;
    });
  }

  /** Runs an activation while nothing else changes the connector's entry. */
  transaction<T>(
    session: ConnectorSession,
    id: string,
    run: (commit: (entry: ConnectorRegistryEntry) => void) => Promise<T>,
  ): Promise<T> {
    const key = `${session.root}:${id}`;
    return this.#exclusively(session, id, async () => {
      this.#transactions.set(key, { root: session.root, id });
      try {
        return await run((entry) => this.#write(session, id, entry));
      } finally {
        this.#transactions.delete(key);
        // A cleanup that failed has left its journal for the next recovery.
        this.#recovered = undefined;
      }
    });
  }

  #exclusively<T>(session: ConnectorSession, id: string, run: () => T | Promise<T>): Promise<T> {
    return this.#changes.run(`${session.root}:${id}`, () => {
      this.assert(session);
      this.#recover(session);
      return run();
    });
  }

  /** Reads and writes in one step, so the entries that other connectors wrote meanwhile are kept. */
  #write(session: ConnectorSession, id: string, entry: ConnectorRegistryEntry): void {
    this.assert(session);
    const registry = readRegistry(session);
    if (JSON.stringify(registry.get(id)) === JSON.stringify(entry)) return;
    atomicJson(registryFile(session), { schemaVersion: 2, active: Object.fromEntries(registry.set(id, entry)) });
    this.#onChanged();
  }

  #recover(session: ConnectorSession): void {
    const key = `${session.epoch}:${session.root}`;
    if (this.#recovered === key) return;
    const running = [...this.#transactions.values()].filter(({ root }) => root === session.root).map(({ id }) => id);
    const journal = new ConnectorActivationJournal(journalDir(session), resolveDovrinSkillsDir(session.root));
    journal.recover(readRegistry(session), running);
    if (running.length === 0) this.#recovered = key;
  }
}
