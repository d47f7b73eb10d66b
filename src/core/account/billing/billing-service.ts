/*
 * Reports the start and end of each conversation turn to the cloud and publishes what the turn
 * cost. `enter` comes first for a user, because turns and their reports are tied to the entry it
 * stores; `leave` waits for end reports, drops that entry and clears the inherited points state. A
 * turn passes through `startInteraction`, which reports NEW and adds the turn to the user's
 * file-backed list, then through `endInteraction`, which takes it off the list and reports FINISH
 * or FAILED. Turns left in the file by an earlier run go through `recoverInflight`. All of them
 * share `#report`, which checks the account before sending.
 */
import { randomUUID } from 'node:crypto';
import { type AuditInput, Patience, type UserArea, type UserScope, formatError } from '#core/base';
import { INSUFFICIENT_BALANCE_CODE, MEMBERSHIP_REQUIRED_MESSAGE, type RoundCostPush } from '#shared/account/billing';
import { restoreVisibleUserText } from '#shared/chat/user-context';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import { ZarnError } from '#shared/lib/errors';
import { buildEndpointDevice } from './endpoint-device.ts';
import { type BillingInteraction, OpenInteractions } from './open-interactions.ts';
import { PointsAccount, type PointsAccountDeps } from './points-account.ts';
import { type Handler, emit, subscribe } from './subscribers.ts';
import { type BalanceData, type ConversationStatus, type TaskStatusReply, updateTaskStatus } from './task-status.ts';
import { billingTraceId } from './trace-id.ts';

/** A turn that still can't be reported after this long is dropped. */
const KEEP_UNREPORTED_MS = 7 * 24 * 3600_000;
/** The longest that a turn waits for its start report, including the time to obtain a credential. */
const START_REPORT_TIMEOUT_MS = 8000;
/** The longest that sign-out or quit waits for pending end-of-turn reports. */
const END_REPORTS_TIMEOUT_MS = 3000;

/** The service rejected the turn because the balance is too low. */
class InsufficientBalanceError extends ZarnError {
  /**
   * Undefined when the reply carried only `balance: false` and no details.
   */
  readonly data: BalanceData | undefined;

  constructor(data: BalanceData | undefined) {
    super(MEMBERSHIP_REQUIRED_MESSAGE, INSUFFICIENT_BALANCE_CODE);
    this.data = data;
  }
}

export interface BillingDeps extends PointsAccountDeps {
  /** Ends a turn whose refusal arrives after it has begun. */
  refuseTurn(turn: { conversationId: string; interactionId: string }, refusal: ZarnError): void;
}

export type StartOptions = Partial<Pick<BillingInteraction, 'interactionId' | 'kind' | 'requestFrom' | 'traceId'>>;

/**
 * State of one sign-in. Methods copy the reference before they await, so a turn stays with the
 * user who started it even if `#user` changes meanwhile.
 */
interface BilledUser {
  scope: UserScope;
  interactions: OpenInteractions;
  /**
   * Keeps a second `recoverInflight` call from reporting the same turns while the first is still
   * looping.
   */
  isRecovering: boolean;
}

/** Reports each billed turn to the cloud. An unreachable service never blocks a turn. */
export class BillingService extends PointsAccount implements UserArea {
  readonly #refuseTurn: BillingDeps['refuseTurn'];
  readonly #costHandlers = new Set<Handler<RoundCostPush>>();
  /**
   * End reports still in flight. `dispose` waits for these, so an end report that bypasses `#end`
   * would not be waited for.
   */
  readonly #pendingEndReports = new Set<Promise<void>>();
  readonly #patience = new Patience();
  #user: BilledUser | undefined;

  /**
   * `refuseTurn` is split off here, so the base class receives only its own dependencies.
   */
  constructor({ refuseTurn, ...deps }: BillingDeps) {
    super(deps);
    this.#refuseTurn = refuseTurn;
  }

  async enter(scope: UserScope): Promise<void> {
    const interactions = new OpenInteractions(scope.root, this.deps.log, () => void this.recoverInflight());
    await interactions.load();
    // Set only after loading, so no turn can be registered on a list whose file is still being
    // opened.
    this.#user = { scope, interactions, isRecovering: false };
  }

  async leave(): Promise<void> {
    // Must precede clearing `#user`, because `dispose` closes the interactions file through it.
    await this.dispose();
    this.#user = undefined;
    this.reset();
  }

  /** Waits briefly for pending end-of-turn reports. */
  async dispose(): Promise<void> {
    // The file is closed last, since waiting reports belong to turns whose removal was already
    // noted there. After 3000 ms the wait ends and closing goes ahead anyway.
    if (this.#pendingEndReports.size > 0)
      await withTimeout(Promise.all(this.#pendingEndReports), END_REPORTS_TIMEOUT_MS, () => undefined);
    await this.#user?.interactions.close();
  }

  /**
   * Counts turns opened in this run only; orphaned turns from the file are not included. Zero when
   * nobody is signed in.
   */
  get activeCount(): number {
    return this.#user?.interactions.size ?? 0;
  }

  /** Throws only if the service reports an insufficient balance. */
  async startInteraction(
    conversationId: string,
    query: string,
    options: StartOptions = {},
  ): Promise<{ interactionId: string }> {
    const user = this.#user;
    // `||` rather than `??`, so an ID of only spaces is also replaced by a fresh UUID.
    const interactionId = options.interactionId?.trim() || randomUUID();
    const { kind = 'chat', requestFrom = 'pelvoDevu' } = options;
    // An empty trace ID is left out of the record below, so that `??` in `#report` can fall back
    // to the derived one.
    const traceId = options.traceId?.trim();
    const interaction: BillingInteraction = {
      conversationId,
      interactionId,
      kind,
      requestFrom,
      ...(traceId && { traceId }),
      startedAt: Date.now(),
    };
    const audit = this.#auditOf('billing.start', interaction);
    const context = { conversationId, requestId: interactionId };
    audit('started', { details: { kind, queryLength: query.length } });

    // The balance check is chained after the timeout. A reply slower than 8000 ms therefore counts
    // as a failed report, and its balance is no longer looked at.
    const start = withTimeout(
      this.#report(user, interaction, 'NEW', query),
      START_REPORT_TIMEOUT_MS,
      throwTimeout('计费接口请求超时'),
    ).then((reply) => this.#requireBalance(reply, interaction));
    try {
      await this.#patience.wait(start);
      audit('success', { details: { kind } });
    } catch (error) {
      // Already logged and audited as denied in `#requireBalance`. Every other error lets the turn
      // continue.
      if (error instanceof InsufficientBalanceError) throw error;
      this.deps.log.warn(`[billing] NEW 上报失败（fail-open 放行对话）: ${formatError(error)}`, context);
      audit('failed', { errorCode: 'REPORT_FAILED' });
      // Matters when the wait above gave up while `start` was still pending: a refusal can then
      // arrive after the turn has begun. If `start` itself had failed with another error, the
      // handler just returns. It runs asynchronously, so `#register` below has added the turn
      // before `remove` is called.
      start.catch((late: unknown) => {
        if (!(late instanceof InsufficientBalanceError) || user?.scope.signal.aborted) return;
        user?.interactions.remove(interaction);
        this.#refuseTurn(interaction, late);
      });
    }
    // Reached after a failed start report too, so the end of such a turn is still reported.
    if (user) this.#register(user, interaction);
    return { interactionId };
  }

  #requireBalance({ balance, data }: TaskStatusReply, interaction: BillingInteraction): void {
    // Only an explicit `false` in either field refuses the turn. A reply with neither field, such
    // as one without `data`, passes.
    if (balance !== false && data?.hasBalance !== false) return;
    const { conversationId, interactionId } = interaction;
    const { availableBalance = '-', totalFrozenAmount = '-' } = data ?? {};
    const turn = `sessionid=${conversationId} interactionid=${interactionId}`;
    const available = `available=${availableBalance} frozen=${totalFrozenAmount}`;
    this.deps.log.warn(`[billing] 余额不足，拦截本轮对话: ${turn} ${available}`, {
      conversationId,
      requestId: interactionId,
    });
    this.#auditOf('billing.start', interaction)('denied', { errorCode: INSUFFICIENT_BALANCE_CODE });
    // The renderer may still show a stale balance.
    void this.refresh();
    throw new InsufficientBalanceError(data);
  }

  /** Never throws. */
  async endInteraction(
    conversationId: string,
    status: 'FINISH' | 'FAILED',
    interactionId: string,
    syncInteractionId?: string,
  ): Promise<void> {
    const user = this.#user;
    // The report uses the conversation ID stored at the start; the argument serves only the log
    // line below. Turns already ended, refused late or never registered are not found and are
    // skipped.
    const open = user?.interactions.get(interactionId);
    if (!user || !open) {
      const turn = `sessionid=${conversationId} status=${status}`;
      this.deps.log.info(`[billing] 终态上报跳过（无进行中轮次）: ${turn}`);
      return;
    }
    // Another account is signing in and can't report this turn. It stays in the file until its user returns.
    if (user.scope.signal.aborted && this.deps.locker.getUid() !== user.scope.uid) return;
    await this.#end(user, open, status, syncInteractionId);
  }

  /** Reports turns that a previous run left open. Turns that can't be reported are retried on the next call. */
  async recoverInflight(): Promise<void> {
    const user = this.#user;
    // Computed once, so turns started while the loop runs are not touched by it.
    const orphaned = user?.interactions.orphaned ?? [];
    if (!user || user.isRecovering || orphaned.length === 0) return;
    this.deps.log.warn(`[billing] 发现 ${orphaned.length} 条未收口的计费轮次（应用异常退出？），补报 FAILED`);
    user.isRecovering = true;
    for (const interaction of orphaned) {
      // Negated so that an entry without a valid `startedAt` counts as old: the difference is NaN,
      // `NaN < 604800000` is false, and `isOld` becomes true. An old turn still gets one attempt
      // before it is dropped.
      const isOld = !(Date.now() - interaction.startedAt < KEEP_UNREPORTED_MS);
      const isReported = await this.#report(user, interaction, 'FAILED').then(
        () => true,
        () => false,
      );
      // After sign-out the remaining turns stay in the file. `isRecovering` stays true on this
      // entry, but the next `enter` creates a new one.
      if (user.scope.signal.aborted) return;
      if (isReported || isOld) user.interactions.remove(interaction);
    }
    user.isRecovering = false;
  }

  #register(user: BilledUser, interaction: BillingInteraction): void {
    // The user signed out while the start was being reported, so the turn is closed at once
    // instead of being listed.
    if (user.scope.signal.aborted) return void this.#end(user, interaction, 'FAILED');
    user.interactions.add(interaction);
  }

  #end(
    user: BilledUser,
    interaction: BillingInteraction,
    status: 'FINISH' | 'FAILED',
    syncInteractionId?: string,
  ): Promise<void> {
    const report = this.#reportEnd(user, interaction, status, syncInteractionId);
    // `ending`, not `report`, is what the set holds, so the callback has to delete `ending`. It
    // runs only after the assignment is complete.
    const ending = report.finally(() => this.#pendingEndReports.delete(ending));
    this.#pendingEndReports.add(ending);
    return ending;
  }

  async #reportEnd(
    user: BilledUser,
    interaction: BillingInteraction,
    status: 'FINISH' | 'FAILED',
    syncInteractionId?: string,
  ): Promise<void> {
    const { conversationId, interactionId } = interaction;
    const audit = this.#auditOf('billing.end', interaction);
    // Runs before the first await, so a second `endInteraction` for the same ID finds nothing and
    // cannot report twice.
    user.interactions.remove(interaction);
    try {
      const { consumedPoints } = await this.#report(user, interaction, status);
      // Zero is a valid cost and is published. A missing, non-numeric or infinite value leads to a
      // balance refresh instead, as does FAILED.
      if (status === 'FINISH' && typeof consumedPoints === 'number' && Number.isFinite(consumedPoints)) {
        const cost = { conversationId, interactionId, ...(syncInteractionId && { syncInteractionId }), consumedPoints };
        // A reply that arrives after sign-out must not reach handlers that may already show
        // another account.
        if (!user.scope.signal.aborted) this.emitExternalRoundCost({ ...cost, at: Date.now() });
      } else if (!user.scope.signal.aborted) {
        // A failed turn has consumed points too, perhaps the last ones.
        void this.refresh();
      }
      audit('success', { details: { status } });
    } catch (error) {
      const message = `[billing] ${status} 上报最终失败（本轮计费可能丢失）: ${formatError(error)}`;
      this.deps.log.warn(message, { conversationId, requestId: interactionId });
      audit('failed', { details: { status }, errorCode: 'REPORT_FAILED' });
    }
  }

  #report(
    user: BilledUser | undefined,
    interaction: BillingInteraction,
    conversationStatus: ConversationStatus,
    query = '',
  ): Promise<TaskStatusReply> {
    const { conversationId, interactionId, requestFrom } = interaction;
    const url = this.deps.services().billing.taskStatus;
    return this.request(url, (auth, agent) => {
      // The credential is obtained asynchronously and may belong to a newer account, so the check
      // sits here and not before the request. Without an entered user it fails as well, and
      // `startInteraction` lets the turn proceed.
      if (auth.uid !== user?.scope.uid) throw new Error('账号已切换');
      // NEW carries the user's text but no IDs in its body. Later statuses carry the IDs and no
      // text, which is why recovery works without the query.
      const isNew = conversationStatus === 'NEW';
      return updateTaskStatus(
        auth,
        {
          userId: auth.uid,
          conversationStatus,
          ...(isNew ? { query: restoreVisibleUserText(query) } : { sessionId: conversationId, interactionId }),
          device: buildEndpointDevice(auth.deviceId, { prdVer: this.prdVer }),
        },
        {
          url,
          traceId: interaction.traceId ?? billingTraceId(conversationId, interactionId),
          requestFrom,
          logSessionId: conversationId,
          logInteractionId: interactionId,
          agent,
          log: this.deps.log,
        },
      );
    });
  }

  #auditOf(event: string, { kind, conversationId, interactionId }: BillingInteraction) {
    const source = kind === 'cron' ? 'scheduler' : 'main';
    // Binds event and turn once, so each caller passes only the result and what differs.
    return (result: AuditInput['result'], more: Partial<AuditInput>) =>
      this.deps.log.writeAudit({ event, source, result, conversationId, requestId: interactionId, ...more });
  }

  onRoundCost(handler: Handler<RoundCostPush>): () => void {
    return subscribe(this.#costHandlers, handler);
  }

  /** Public so that other areas can publish the costs they receive. */
  emitExternalRoundCost(cost: RoundCostPush): void {
    emit(this.#costHandlers, cost);
  }
}
