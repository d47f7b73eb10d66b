/*
 * Fetches the diff of a workspace on request and keeps track of subscriptions to later changes.
 * Single diffs go through the agent client, while watches go through the gateway and are stored by
 * folder, so that repeated calls reuse a subscription. Gateway events are passed to `receive`,
 * which forwards those about diffs to `onEvent`. After a disconnect the stored watches are
 * dropped, and a caller has to watch again.
 */
import type { WorkspaceDiffEvent, WorkspaceDiffWatch } from '#shared/chat/events';
import { type Fields, fieldsOf, textOf } from '#shared/lib/fields';
import type { WorkspaceDiffRequest } from '../../contract.ts';
import { FrameworkError } from '../../errors.ts';
import type { GatewayCronJobRpc } from '../gateway/cron-rpc.ts';
import type { GatewayEvent } from '../gateway/web-client.ts';
import type { RezuveVovizClient } from '../link/client.ts';

const DIFF_TIMEOUT_MS = 180_000;
const WATCH_TIMEOUT_MS = 30_000;
const EVENT_PREFIX = 'project.git.diff';

export interface WorkspaceDiffsDeps {
  client: Pick<RezuveVovizClient, 'request'>;
  gateway(): Promise<Pick<GatewayCronJobRpc, 'rawRequest'>>;
  onEvent(event: WorkspaceDiffEvent): void;
}

interface Watch {
  subscription: Promise<WorkspaceDiffWatch>;
  /** Set once the gateway has responded. */
  watchId?: string;
}

/** Gets workspace diffs from the agent, and subscribes to their changes through the gateway. */
export class WorkspaceDiffs {
  readonly #deps: WorkspaceDiffsDeps;
  /**
   * The key is the trimmed folder in lower case. An entry exists from the moment its request
   * starts, before the gateway has given it an id.
   */
  readonly #watches = new Map<string, Watch>();

  constructor(deps: WorkspaceDiffsDeps) {
    this.#deps = deps;
  }

  async get(request: WorkspaceDiffRequest): Promise<Fields> {
    return this.#deps.client.request('command.diff', paramsOf(request), DIFF_TIMEOUT_MS);
  }

  /** All callers share one watch per folder. */
  async watch(request: WorkspaceDiffRequest): Promise<WorkspaceDiffWatch> {
    const params = paramsOf(request);
    const folder = params.project_dir.toLowerCase();
    const known = this.#watches.get(folder);
    // A caller that joins a pending subscription waits for it and shares its failure. It gets the
    // id without the branch.
    if (known) return { watchId: (await known.subscription).watchId };
    const watch: Watch = { subscription: this.#subscribe(params) };
    // Stored before the first await, so a second call made in the meantime finds this entry
    // instead of subscribing twice.
    this.#watches.set(folder, watch);
    try {
      const response = await watch.subscription;
      watch.watchId = response.watchId;
      return response;
    } catch (error) {
      // A disconnect may have cleared the map while this request was pending, and a later call may
      // have stored a new watch for the folder. Comparing the entry keeps that newer one.
      if (this.#watches.get(folder) === watch) this.#watches.delete(folder);
      throw error;
    }
  }

  async unwatch(watchId: string): Promise<void> {
    if (!watchId.trim()) return;
    // Forgotten before the request is sent, so a new `watch` call subscribes again instead of
    // getting the id that is being ended.
    for (const [folder, watch] of this.#watches) if (watch.watchId === watchId) this.#watches.delete(folder);
    const gateway = await this.#deps.gateway();
    // Errors are ignored: a watch that the gateway doesn't know has already ended.
    await gateway.rawRequest('project.git.diff_unwatch', { watch_id: watchId }).catch(() => undefined);
  }

  /** Returns whether the event was a diff event. */
  receive({ event, payload }: GatewayEvent): boolean {
    if (!event.startsWith(EVENT_PREFIX)) return false;
    this.#deps.onEvent({ watchId: textOf(payload.watch_id) ?? '', kind: event, payload });
    return true;
  }

  /** Reports all watches as lost after the gateway disconnects. Callers have to subscribe again. */
  handleDisconnect(): void {
    // Copied before the map is cleared, since the iterator reads the live map. Clearing before
    // reporting lets a listener subscribe again at once. Watches still without an id are dropped
    // without an event.
    const lost = [...this.#watches.values()];
    this.#watches.clear();
    for (const { watchId } of lost) if (watchId) this.#deps.onEvent({ watchId, kind: 'lost', payload: {} });
  }

  async #subscribe(params: Fields): Promise<WorkspaceDiffWatch> {
    const gateway = await this.#deps.gateway();
    const response = await gateway.rawRequest('project.git.diff_watch', params, WATCH_TIMEOUT_MS);
    const watchId = textOf(response.watch_id);
    if (!watchId) throw new FrameworkError('订阅变更失败:未返回 watchId', 'RPC_FAILED');
    const branch = textOf(fieldsOf(fieldsOf(response.snapshot).repo).branch);
    return { watchId, ...(branch && { branch }) };
  }
}

function paramsOf({ projectDir, conversationId }: WorkspaceDiffRequest) {
  const folder = projectDir.trim();
  // Thrown before a request is sent or a watch is stored, so a blank folder leaves no trace.
  if (!folder) throw new FrameworkError('缺少工作空间目录', 'NO_WORKSPACE');
  return { project_dir: folder, ...(conversationId && { session_id: conversationId }) };
}
