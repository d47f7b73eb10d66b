import { WebSocket } from 'ws';
import { formatError, type Log } from '#core/base';
import type { PermissionProfile } from '#shared/chat/permission';
import type { RiskRedactionEntry } from '#shared/chat/risk-redaction';
import { withTimeout } from '#shared/lib/async';
import { permissionProfileToTopicPropertyMode } from '#shared/mirror/ids';
import { isAcknowledged, isReadByService } from '../socket/receipts.ts';
import { closeText, type ReportSocket, type ReportSockets, type ReportUser } from '../socket/report-sockets.ts';
import { REPORT_TAG } from '../topics/topic-requests.ts';
import { finalFrameOf, type TurnOutcome } from './final-frame.ts';
import { buildReportConversationsFrame, type ReportFrameOptions } from './report-frames.ts';
import { type KeepaliveOptions, SnapshotPace } from './snapshot-pace.ts';
import type { ReportTurnState } from './turn-state.ts';

const REPORT_FINAL_ACK_TIMEOUT_MS = 10_000;
const CATCH_UP_TIMEOUT_MS = 10_000;
const MIN_WAIT_MS = 50;
/** The pause after the first failure. Each further one is four times as long. */
const RETRY_PAUSE_MS = 2_000;
const MAX_RETRY_PAUSE_MS = 60 * 60_000;

export interface TurnReportOptions extends KeepaliveOptions {
  /** The user's last choice for a conversation. */
  permissionOf(conversationId: string): PermissionProfile;
  /** Resolves once this computer has the changes that other devices made while it was offline. May never do so. */
  whenCaughtUp(): Promise<void>;
  /** The turns that content safety rejected. */
  riskRejectProvider?(): readonly RiskRedactionEntry[];
  waitForFinalModeration?(turn: { conversationId: string; runId: string; syncInteractionId: string }): Promise<void>;
  finalAckTimeoutMs?: number;
  retryPauseMs?: number;
}

interface TurnReportDeps extends TurnReportOptions {
  sockets: ReportSockets;
  log: Pick<Log, 'info' | 'warn'>;
  user: ReportUser;
  /** The conversation's earlier turns. The service numbers turns as they arrive, so these go first. */
  earlier: TurnReport[];
  /** The service has read the final frame. */
  onDelivered(): void;
  onClosed(): void;
}

type Progress =
  | { name: 'running' }
  /** The turn has ended, but its files and its answer are still being checked. */
  | { name: 'checking'; outcome: TurnOutcome }
  /** The final frame is due until the service has read it. */
  | { name: 'ending'; outcome: TurnOutcome }
  | { name: 'closed' };

/** Reports one turn over a socket of its own, until the service has read its final frame. */
export class TurnReport {
  readonly conversationId: string;
  turn: ReportTurnState;
  /** Resolves once the report is closed. */
  readonly whenClosed: Promise<void>;
  readonly #deps: TurnReportDeps;
  readonly #pace: SnapshotPace;
  #progress: Progress = { name: 'running' };
  #socket: ReportSocket | undefined;
  #retry = { failures: 0, at: 0 };
  /** Whether the service knows the turn. */
  #hasArrived = false;
  /** Called after the next attempt to reach the service. */
  #onAttempt: (() => void)[] = [];
  /** Ends the pause of the loop, which then looks again at what is due. */
  #wake = () => {};

  constructor(conversationId: string, turn: ReportTurnState, deps: TurnReportDeps) {
    this.conversationId = conversationId;
    this.turn = turn;
    this.#deps = deps;
    this.#pace = new SnapshotPace(deps);
    this.whenClosed = this.#run();
  }

  get isRunning(): boolean {
    return this.#progress.name === 'running';
  }

  /** Changes the turn. An urgent change is sent without the usual delay. */
  note(update: (turn: ReportTurnState) => ReportTurnState, isUrgent: boolean): void {
    this.turn = update(this.turn);
    this.#pace.noteChange(isUrgent);
    this.#wake();
  }

  /** Sends one final frame, however often it is called. The frame waits until the turn's files are reported. */
  end(outcome: TurnOutcome, files?: Promise<unknown>): void {
    const progress = this.#progress;
    if ('outcome' in progress) {
      progress.outcome.ok &&= outcome.ok;
      progress.outcome.aborted ||= outcome.aborted;
    } else if (progress.name === 'running') {
      const checking = { name: 'checking', outcome: { ...outcome } } as const;
      this.#progress = checking;
      void this.#check(files).then(() => {
        if (this.#progress !== checking) return;
        this.#progress = { ...checking, name: 'ending' };
        this.retryNow();
      });
    }
  }

  /** Call it when the connection is back. */
  retryNow(): void {
    this.#retry = { failures: 0, at: 0 };
    this.#wake();
  }

  /** Tries now to report an ended turn that the service doesn't know. Resolves after the attempt, even if it fails. */
  async arrive(): Promise<void> {
    if (this.#hasArrived || this.#progress.name !== 'ending') return;
    this.#retry.at = 0;
    this.#wake();
    await new Promise<void>((resolve) => this.#onAttempt.push(resolve));
  }

  close(reason: string): void {
    if (this.#progress.name === 'closed') return;
    this.#progress = { name: 'closed' };
    this.#noteAttempt();
    this.#wake();
    this.#deps.onClosed();
    if (!this.#socket) return;
    this.#socket.ws.close();
    this.#log('info', '断链', `reason=${reason}`);
  }

  async #run(): Promise<void> {
    await this.#connect();
    for (;;) {
      const [progress, connection] = [this.#progress, this.#connection];
      if (progress.name === 'closed') return;
      const dueAt = progress.name === 'ending' ? 0 : this.#snapshotDueAt();
      const waitMs = Math.max(dueAt, connection ? 0 : this.#retry.at) - Date.now();
      if (waitMs > 0) await this.#pause(waitMs);
      else if (!connection) await this.#connect();
      else if (progress.name === 'ending') await this.#sendFinalTurn(connection, progress.outcome);
      else await this.#sendSnapshot(connection);
    }
  }

  #pause(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const timer = ms < Infinity ? setTimeout(resolve, Math.max(MIN_WAIT_MS, ms)) : undefined;
      this.#wake = () => {
        clearTimeout(timer);
        resolve();
      };
    });
  }

  /** Undefined if the socket is lost or being closed. */
  get #connection(): ReportSocket | undefined {
    return this.#socket?.ws.readyState === WebSocket.OPEN ? this.#socket : undefined;
  }

  async #connect(): Promise<void> {
    const { sockets, user, log, earlier, whenCaughtUp } = this.#deps;
    const { convId, started, sandboxType } = this.turn;
    try {
      for (const turn of this.#hasArrived ? [] : earlier) await turn.arrive();
      const socket = await sockets.openWs(convId, user, REPORT_TAG);
      const { ws } = socket;
      ws.on('error', (error) => log.warn(`${REPORT_TAG} 连接错误 conv_id=${convId} ${error.message}`));
      // A report with an old state would restore access that the user has withdrawn on the phone, and reopen a card
      // that they have answered there. Such changes can be read only now that the network is there.
      if (sandboxType === 'local') await withTimeout(whenCaughtUp(), CATCH_UP_TIMEOUT_MS, () => undefined);
      if (this.#progress.name === 'closed') return ws.close();
      this.#socket = socket;
      ws.once('close', (code, reason) => {
        log.info(`${REPORT_TAG} 连接关闭 conv_id=${convId} ${closeText(code, reason)}`);
        if (this.#socket !== socket) return;
        this.#socket = undefined;
        if (this.isRunning) this.#log('info', '挂起 turn 待重建', this.#describeTurn());
      });
      if (started) this.#log('info', '重建上报链', this.#describeTurn());
    } catch (error) {
      if (this.#progress.name === 'closed') return;
      const event = started ? '重建上报链失败' : this.isRunning ? '建链失败' : '终帧建链失败';
      this.#log('warn', event, formatError(error));
      if (this.#progress.name === 'ending') this.#log('warn', '终帧未发', 'reason=no-conn');
      this.#startOver();
    }
  }

  /** Gives the connection up. The next one is opened after a pause. */
  #startOver(): void {
    const { retryPauseMs = RETRY_PAUSE_MS } = this.#deps;
    const { failures } = this.#retry;
    const pauseMs = Math.min(retryPauseMs * 4 ** failures, MAX_RETRY_PAUSE_MS);
    this.#retry = { failures: failures + 1, at: Date.now() + pauseMs };
    this.#noteAttempt();
    this.#socket?.ws.terminate();
    this.#socket = undefined;
  }

  #snapshotDueAt(): number {
    const changesDueAt = this.#pace.changesDueAt(this.#textLength());
    return this.#connection ? Math.min(changesDueAt, this.#pace.keepaliveDueAt()) : changesDueAt;
  }

  async #sendSnapshot(connection: ReportSocket): Promise<void> {
    if (this.#rejection()) return this.#pace.noteSnapshot(this.#textLength(), 0);
    if (!this.#pace.hasChanges && this.turn.askUserCards.length > 0 && !(await this.#mayRepeatCards())) return;
    const isRead = this.#send(connection, this.turn, { isFinal: false });
    const { idleMs, keepaliveMaxMs } = this.#pace;
    if (idleMs >= keepaliveMaxMs) this.#log('info', '保活停止', `elapsed=${idleMs}ms max=${keepaliveMaxMs}ms`);
    if (await isRead) {
      this.#retry.failures = 0;
    } else {
      this.#pace.noteChange(false);
      this.#startOver();
    }
  }

  /** An answer that another device has given, and that this computer doesn't know yet, would be taken back. */
  async #mayRepeatCards(): Promise<boolean> {
    this.#pace.noteSnapshot(this.#textLength(), 0);
    const isInterrupted = this.#pause(CATCH_UP_TIMEOUT_MS).then(() => false);
    const isCaughtUp = this.#deps.whenCaughtUp().then(() => true);
    const mayRepeat = await Promise.race([isInterrupted, isCaughtUp]);
    this.#wake();
    return mayRepeat;
  }

  async #sendFinalTurn(connection: ReportSocket, outcome: TurnOutcome): Promise<void> {
    const { onDelivered, finalAckTimeoutMs = REPORT_FINAL_ACK_TIMEOUT_MS } = this.#deps;
    const { reason, turn, options } = finalFrameOf(this.turn, outcome, this.#rejection());
    const acknowledged = isAcknowledged(connection.ws, turn.syncInteractionId);
    const isRead = await this.#send(connection, turn, options);
    if (this.#progress.name === 'closed') return;
    if (!isRead) {
      this.#log('warn', '终帧未送达');
      return this.#startOver();
    }
    onDelivered();
    await withTimeout(acknowledged, finalAckTimeoutMs, () => {
      this.#log('warn', `终帧应答超时 ${finalAckTimeoutMs}ms，兜底断链`);
      this.close(`${reason}-ack-timeout`);
    });
    this.close(reason);
  }

  /** Resolves to whether the service has read the frame. */
  async #send({ ws, device }: ReportSocket, turn: ReportTurnState, options: ReportFrameOptions): Promise<boolean> {
    const { sockets, permissionOf, finalAckTimeoutMs = REPORT_FINAL_ACK_TIMEOUT_MS } = this.#deps;
    const permissionMode = permissionProfileToTopicPropertyMode(permissionOf(this.conversationId));
    const text = JSON.stringify(buildReportConversationsFrame(turn, device, permissionMode, options));
    const bytes = Buffer.byteLength(text);
    this.#pace.noteSnapshot(this.#textLength(), bytes);
    const { started } = this.turn;
    this.turn = { ...this.turn, started: true };
    const context = { conversationId: this.conversationId, requestId: turn.runId };
    sockets.sendWsUtf8(ws, text, REPORT_TAG, context).catch((error: unknown) => {
      this.turn = { ...this.turn, started };
      this.#log('warn', '发送失败', formatError(error));
    });
    const isRead = await isReadByService(ws, bytes, finalAckTimeoutMs);
    if (isRead) {
      this.#hasArrived = true;
      this.#noteAttempt();
    }
    return isRead;
  }

  #noteAttempt(): void {
    for (const resolve of this.#onAttempt.splice(0)) resolve();
  }

  /** Never rejects. */
  async #check(files: Promise<unknown> | undefined): Promise<void> {
    const { conversationId } = this;
    const { runId, syncInteractionId } = this.turn;
    try {
      if (files) await files;
      await this.#deps.waitForFinalModeration?.({ conversationId, runId, syncInteractionId });
    } catch (error) {
      this.#log('warn', '终帧收尾失败', formatError(error));
    }
  }

  #rejection(): RiskRedactionEntry | undefined {
    const { syncInteractionId, runId } = this.turn;
    const rejections = this.#deps.riskRejectProvider?.() ?? [];
    return rejections.find(
      (entry) => entry.syncInteractionId === syncInteractionId || [entry.requestId, entry.taskId].includes(runId),
    );
  }

  #textLength(): number {
    return this.turn.output.length + this.turn.thinking.length;
  }

  #describeTurn(): string {
    const { convId, syncInteractionId, started } = this.turn;
    return `conv_id=${convId} sync_interaction_id=${syncInteractionId} started=${started}`;
  }

  #log(level: 'info' | 'warn', event: string, detail = ''): void {
    const { conversationId } = this;
    this.#deps.log[level](`${REPORT_TAG} ${event} conversationId=${conversationId} ${detail}`.trimEnd(), {
      conversationId,
    });
  }
}
