import { formatError, type Log } from '#core/base';
import type { RiskRedactionEntry } from '#shared/chat/risk-redaction';
import { delay, withTimeout } from '#shared/lib/async';
import { parseJson } from '#shared/lib/json';
import { INTERACTION_STATUS } from '#shared/mirror/ids';
import { closeText, type ReportSocket, type ReportSockets, type ReportUser } from '../socket/report-sockets.ts';
import { isReportConversationsAck } from '../topics/responses.ts';
import { REPORT_TAG } from '../topics/topic-requests.ts';
import { buildReportConversationsFrame, type ReportFrameOptions } from './report-frames.ts';
import { StormGuard } from './storm-guard.ts';
import type { ReportTurnState } from './turn-state.ts';

const REPORT_FINAL_ACK_TIMEOUT_MS = 10_000;
const REPORT_KEEPALIVE_INTERVAL_MS = 15_000;
const REPORT_KEEPALIVE_MAX_MS = 10 * 60_000;
const REPORT_MIN_INTERVAL_MS = 1_000;
const REPORT_MIN_GROWTH_CHARS = 400;
const MIN_WAIT_MS = 50;
/** While the service is down, every piece of an answer would otherwise try to connect. */
const RECONNECT_PAUSE_MS = 2_000;
/** Without its final frame a turn would go on forever on the other devices, so it outlasts a short outage. */
const FINAL_RETRY_PAUSES_MS = [2_000, 15_000, 60_000];

/** The close code of a socket that ended without a closing handshake. */
const CONNECTION_CUT = 1006;

export interface TurnReportOptions {
  /** The turns that content safety rejected. */
  riskRejectProvider?(): readonly RiskRedactionEntry[];
  waitForFinalModeration?(turn: { conversationId: string; runId: string; syncInteractionId: string }): Promise<void>;
  finalAckTimeoutMs?: number;
  keepaliveIntervalMs?: number;
  keepaliveMaxMs?: number;
  /** The pauses between attempts to deliver a final frame. */
  finalRetryPausesMs?: readonly number[];
}

interface TurnReportDeps extends TurnReportOptions {
  sockets: ReportSockets;
  log: Pick<Log, 'info' | 'warn'>;
  user: ReportUser;
  /** The final frame was written. */
  onFinalReported(): void;
  /** The service has read the final frame. */
  onDelivered(): void;
  /** The final frame could not be delivered. `finishAgain` sends it, unless the report is closed. */
  onGivenUp(): void;
  onClosed(): void;
}

export interface TurnOutcome {
  ok: boolean;
  aborted: boolean;
}

/** Streams snapshots of one turn over a socket of its own, and rebuilds the socket if it is lost. */
export class TurnReport {
  readonly conversationId: string;
  turn: ReportTurnState;
  /** Settles once the service has read the final frame or the connection is lost. Undefined until it is written. */
  delivery: Promise<unknown> | undefined;
  readonly #deps: TurnReportDeps;
  readonly #storm = new StormGuard();
  #socket: ReportSocket | undefined;
  #opening: Promise<ReportSocket | undefined> | undefined;
  #failedOpenings = 0;
  #reconnectAt = 0;
  #outcome: TurnOutcome | undefined;
  #givenUp: TurnOutcome | undefined;
  #phase: 'streaming' | 'final-sent' | 'closed' = 'streaming';
  /** How often the delivery of the final frame has failed. */
  #finalFailures = 0;
  /** A snapshot is waiting for the socket or is being written. */
  #isFlushing = false;
  #lastSentAt = 0;
  #lastSentTextLen = 0;
  #lastRealSentAt = 0;
  #flushTimer: NodeJS.Timeout | undefined;
  #keepaliveTimer: NodeJS.Timeout | undefined;

  constructor(conversationId: string, turn: ReportTurnState, deps: TurnReportDeps) {
    this.conversationId = conversationId;
    this.turn = turn;
    this.#deps = deps;
  }

  /** The turn has ended, but its final frame has not gone out yet. */
  get isFinalizing(): boolean {
    return (this.#outcome ?? this.#givenUp) !== undefined && this.#phase === 'streaming';
  }

  get isStreaming(): boolean {
    return this.#outcome === undefined && this.#phase === 'streaming';
  }

  /** Resolves with false if the socket can't be opened. */
  async open(failureText: string): Promise<boolean> {
    return (await this.#openAndBind(failureText)) !== undefined;
  }

  /** Changes the turn and sends a snapshot when one is due. */
  note(update: (turn: ReportTurnState) => ReportTurnState, force: boolean): void {
    if (this.#phase !== 'streaming') return;
    this.turn = update(this.turn);
    // The final frame may have arrived, and what follows it must not reopen the turn.
    if ((this.#outcome ?? this.#givenUp) && this.#finalFailures > 0) return;
    const now = Date.now();
    const elapsed = now - this.#lastSentAt;
    const growth = this.#textLength() - this.#lastSentTextLen;
    const isDue = force || !this.turn.started || elapsed >= REPORT_MIN_INTERVAL_MS || growth >= REPORT_MIN_GROWTH_CHARS;
    const quietMs = this.#storm.quietUntil - now;
    if (quietMs > 0) {
      // The agent is silent while a card waits, so no later note would carry the card.
      if (force) this.#flushIn(quietMs);
    } else if (!this.#socket && now < this.#reconnectAt) this.#flushIn(this.#reconnectAt - now);
    else if (isDue && !this.#isFlushing) void this.#flush();
    else this.#flushIn(force ? 0 : REPORT_MIN_INTERVAL_MS - elapsed);
  }

  /** Sends one final frame, however often it is called. Resolves once the frame is sent or given up. */
  async finish(outcome: TurnOutcome): Promise<void> {
    if (this.#phase !== 'streaming') return;
    if (this.#outcome) {
      this.#outcome.ok &&= outcome.ok;
      this.#outcome.aborted ||= outcome.aborted;
      return;
    }
    const merged = (this.#outcome = { ...outcome });
    const { conversationId } = this;
    const { runId, interactionId: syncInteractionId } = this.turn;
    try {
      await this.#deps.waitForFinalModeration?.({ conversationId, runId, syncInteractionId });
      await this.#sendFinalTurn(merged);
    } catch (error) {
      this.#log('warn', '终帧收尾失败', formatError(error));
    }
    if (this.#phase === 'streaming') this.#giveUp(merged);
  }

  /** Sends the final frame once more if it was given up. */
  async finishAgain(): Promise<void> {
    if (this.#givenUp && this.isStreaming) await this.finish(this.#givenUp);
  }

  #giveUp(outcome: TurnOutcome): void {
    this.#givenUp = outcome;
    this.#outcome = undefined;
    this.#deps.onGivenUp();
  }

  close(reason: string): void {
    if (this.#phase === 'closed') return;
    this.#phase = 'closed';
    this.#clearStreamTimers();
    this.#deps.onClosed();
    if (!this.#socket) return;
    this.#socket.ws.close();
    this.#log('info', '断链', `reason=${reason}`);
  }

  #textLength(): number {
    return this.turn.output.length + this.turn.thinking.length;
  }

  #flushIn(ms: number): void {
    this.#flushTimer ??= setTimeout(
      () => {
        this.#flushTimer = undefined;
        const quietMs = this.#storm.quietUntil - Date.now();
        if (this.#isFlushing || quietMs > 0) this.#flushIn(quietMs);
        else void this.#flush();
      },
      Math.max(MIN_WAIT_MS, ms),
    );
  }

  async #flush(isKeepalive = false): Promise<void> {
    this.#isFlushing = true;
    try {
      const socket = this.#socket ?? (await this.#ensureReportConn());
      // This snapshot holds every change so far.
      clearTimeout(this.#flushTimer);
      this.#flushTimer = undefined;
      if (!socket || this.#phase !== 'streaming' || this.#rejection()) return;
      if (!isKeepalive) this.#lastRealSentAt = Date.now();
      this.#scheduleKeepalive();
      await this.#send(socket, this.turn, { isFinal: false });
    } finally {
      this.#isFlushing = false;
    }
  }

  /** Returns whether the frame was written. */
  async #send({ ws, device }: ReportSocket, turn: ReportTurnState, options: ReportFrameOptions): Promise<boolean> {
    const wasStarted = this.turn.started;
    this.turn = { ...this.turn, started: true };
    this.#lastSentAt = Date.now();
    this.#lastSentTextLen = this.#textLength();
    try {
      const text = JSON.stringify(buildReportConversationsFrame(turn, device, options));
      const context = { conversationId: this.conversationId, requestId: turn.runId };
      this.#storm.count(await this.#deps.sockets.sendWsUtf8(ws, text, REPORT_TAG, context), Date.now());
      return true;
    } catch (error) {
      this.turn = { ...this.turn, started: wasStarted };
      this.#log('warn', '发送失败', formatError(error));
      return false;
    }
  }

  /** Resends the snapshot of an idle turn, so that the service keeps the socket open. */
  #scheduleKeepalive(): void {
    const { keepaliveIntervalMs = REPORT_KEEPALIVE_INTERVAL_MS, keepaliveMaxMs = REPORT_KEEPALIVE_MAX_MS } = this.#deps;
    clearTimeout(this.#keepaliveTimer);
    this.#keepaliveTimer = setTimeout(() => {
      const idleMs = Date.now() - this.#lastRealSentAt;
      if (idleMs >= keepaliveMaxMs) this.#log('info', '保活停止', `elapsed=${idleMs}ms max=${keepaliveMaxMs}ms`);
      else if (this.#flushTimer || this.#isFlushing) this.#scheduleKeepalive();
      else void this.#flush(true);
    }, keepaliveIntervalMs);
  }

  #clearStreamTimers(): void {
    clearTimeout(this.#flushTimer);
    clearTimeout(this.#keepaliveTimer);
    this.#flushTimer = undefined;
  }

  #rejection(): RiskRedactionEntry | undefined {
    const { interactionId, runId } = this.turn;
    return this.#deps
      .riskRejectProvider?.()
      .find(
        ({ syncInteractionId, requestId, taskId }) =>
          syncInteractionId === interactionId || [requestId, taskId].includes(runId),
      );
  }

  async #sendFinalTurn(outcome: TurnOutcome): Promise<void> {
    this.#clearStreamTimers();
    if (this.#socket && this.#socket.ws.readyState !== this.#socket.ws.OPEN) {
      this.#socket = undefined;
      this.#log('info', '断链', 'reason=dead');
    }
    const socket = this.#socket ?? (await this.#ensureReportConn());
    if (this.#phase !== 'streaming') return;
    if (!socket) {
      this.#log('warn', '终帧未发', 'reason=no-conn');
      return this.#retryFinalTurn(outcome);
    }

    this.#phase = 'final-sent';
    this.#clearStreamTimers();
    const rejection = this.#rejection();
    const reason = outcome.aborted ? 'abort' : outcome.ok && !rejection ? 'final' : 'error';
    const status = INTERACTION_STATUS[({ final: 'normal', abort: 'aborted', error: 'failed' } as const)[reason]];
    // Other devices show a rejected answer as this one does: only the reminder.
    const turn = rejection ? { ...this.turn, artifacts: [], references: [] } : this.turn;
    const redaction = rejection && { finalText: rejection.remind, finalReasoningText: '' };
    const acknowledged = this.#acknowledgement(socket);
    if (!(await this.#send(socket, turn, { isFinal: true, status, ...redaction })))
      return this.#retryFinalTurn(outcome);
    try {
      if (!this.#deps.user.signal.aborted) this.#deps.onFinalReported();
    } catch (error) {
      this.#log('warn', 'onFinalReported 失败', formatError(error));
    }
    void this.#waitFinalAckThenClose(socket, acknowledged, reason, outcome);
  }

  /** Resolves once the final frame has been sent again, or at once after the last attempt. */
  async #retryFinalTurn(outcome: TurnOutcome): Promise<void> {
    if (this.#phase === 'closed') return;
    this.#phase = 'streaming';
    const { finalRetryPausesMs = FINAL_RETRY_PAUSES_MS, user } = this.#deps;
    const pauseMs = finalRetryPausesMs[this.#finalFailures++];
    if (pauseMs === undefined) return;
    await delay(pauseMs, user.signal).catch(() => {});
    if (this.#phase === 'streaming') await this.#sendFinalTurn(outcome);
  }

  /** Resolves to false if the connection was cut. A service that closes the socket itself has read the frame. */
  #acknowledgement({ ws }: ReportSocket): Promise<boolean> {
    return new Promise((resolve) => {
      ws.once('close', (code) => resolve(code !== CONNECTION_CUT));
      ws.on('message', (data: Buffer) => {
        const text = data.toString();
        if (!isReportConversationsAck(parseJson(text), text, this.turn.interactionId)) return;
        this.#log('info', '收到终帧应答');
        resolve(true);
      });
    });
  }

  async #waitFinalAckThenClose(
    { ws }: ReportSocket,
    acknowledged: Promise<boolean>,
    reason: string,
    outcome: TurnOutcome,
  ): Promise<void> {
    const { finalAckTimeoutMs = REPORT_FINAL_ACK_TIMEOUT_MS, log } = this.#deps;
    // A service that doesn't acknowledge the frame still answers the ping behind it, unless the network is gone.
    let isAlive = false;
    const answered = new Promise<void>((resolve) => {
      ws.once('pong', () => {
        isAlive = true;
        this.#deps.onDelivered();
        resolve();
      });
    });
    this.delivery = Promise.race([answered, acknowledged.then((hasArrived) => hasArrived && this.#deps.onDelivered())]);
    ws.ping();
    const hasArrived = await withTimeout(acknowledged, finalAckTimeoutMs, () => {
      if (this.#phase === 'closed') return true;
      if (!isAlive) {
        this.#log('warn', '终帧未送达', 'reason=no-pong');
        ws.terminate();
        return false;
      }
      log.warn(`${REPORT_TAG} 终帧应答超时 ${finalAckTimeoutMs}ms，兜底断链`, { conversationId: this.conversationId });
      this.close(`${reason}-ack-timeout`);
      return true;
    });
    if (hasArrived) return this.close(reason);
    await this.#retryFinalTurn(outcome);
    if (this.#phase === 'streaming') this.#giveUp(outcome);
  }

  /** Waits for an opening in progress, and starts over if that one fails. */
  async #ensureReportConn(): Promise<ReportSocket | undefined> {
    const opened = await this.#opening;
    if (opened || this.#phase === 'closed') return opened;
    const isShared = this.#opening !== undefined;
    const socket = await this.#openAndBind('重建上报链失败');
    if (socket && !isShared) this.#log('info', '重建上报链', this.#describeTurn());
    return socket;
  }

  #openAndBind(failureText: string): Promise<ReportSocket | undefined> {
    const { sockets, user } = this.#deps;
    this.#opening ??= sockets.openWs(this.turn.convId, user, REPORT_TAG).then(
      (socket) => {
        this.#opening = undefined;
        this.#failedOpenings = 0;
        if (this.#phase === 'closed') return void socket.ws.close();
        this.#bind(socket);
        return socket;
      },
      (error: unknown) => {
        this.#opening = undefined;
        this.#failedOpenings += 1;
        if (this.#failedOpenings > 1) this.#reconnectAt = Date.now() + RECONNECT_PAUSE_MS;
        if (this.#phase !== 'closed') this.#log('warn', failureText, formatError(error));
        return undefined;
      },
    );
    return this.#opening;
  }

  #bind(socket: ReportSocket): void {
    const { log } = this.#deps;
    const { convId } = this.turn;
    this.#socket = socket;
    this.#lastSentAt = 0;
    socket.ws.on('error', (error) => log.warn(`${REPORT_TAG} 连接错误 conv_id=${convId} ${error.message}`));
    socket.ws.once('close', (code, reason) => {
      log.info(`${REPORT_TAG} 连接关闭 conv_id=${convId} ${closeText(code, reason)}`);
      if (this.#socket !== socket) return;
      this.#socket = undefined;
      clearTimeout(this.#keepaliveTimer);
      if (this.#phase === 'streaming') this.#log('info', '挂起 turn 待重建', this.#describeTurn());
    });
  }

  #describeTurn(): string {
    const { convId, interactionId, started } = this.turn;
    return `conv_id=${convId} sync_interaction_id=${interactionId} started=${started}`;
  }

  #log(level: 'info' | 'warn', event: string, detail = ''): void {
    const { conversationId } = this;
    this.#deps.log[level](`${REPORT_TAG} ${event} conversationId=${conversationId} ${detail}`.trimEnd(), {
      conversationId,
    });
  }
}
