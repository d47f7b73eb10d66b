import type { ConversationReportSink } from '#core/reports';
import type { TurnStreamEvent } from '#shared/chat/events';
import { delay } from '#shared/lib/async';
import type { CloudChatClient } from '../client/client.ts';
import type { CloudStore } from '../store/cloud-store.ts';
import type { CloudActiveTask } from './active-task.ts';

export const CLOUD_TASK_WATCHDOG_TICK_MS = 5_000;
export const CLOUD_TASK_FIRST_FRAME_TIMEOUT_MS = 2 * 60_000;
export const CLOUD_TASK_IDLE_TIMEOUT_MS = 10 * 60_000;
export const CLOUD_TASK_MAX_DURATION_MS = 2 * 60 * 60_000;
/** A tick that is later than this means that the computer has slept. */
const SLEEP_MS = 30_000;
const DROPPED_TASK_IDS_CAP = 500;
/** Most files arrive within this time, and their cards then appear with the end of the answer. */
const FILES_WAIT_MS = 1_000;

export const CLOUD_TASK_TIMEOUT_TEXT = '云端任务长时间没有响应，已停止。请先确认结果，再决定是否重新发送';
export const CLOUD_TASK_GATEWAY_FAILED_TEXT = '云端服务暂时无法处理这个任务，请稍后重试';
/** The cloud isn't told, and may have finished the task. */
export const CLOUD_TASK_DISCONNECTED_TEXT =
  '云端已断开，没有收到完整的回答。任务可能还在云端执行，请先确认结果，再决定是否重新发送';

export interface TurnDeps {
  conn: Pick<CloudChatClient, 'discardInFlight' | 'sendCloudCancel' | 'checkConnection'>;
  store: CloudStore;
  emit(event: TurnStreamEvent): void;
  reportSink?: ConversationReportSink;
}

/** The running turn of each conversation. Every turn leaves with exactly one "done", "error" or "aborted". */
export class RunningTurns {
  readonly #deps: TurnDeps;
  readonly #active = new Map<string, CloudActiveTask>();
  /** The tasks that have ended, oldest first. A late or repeated reply to one must not reach the next turn. */
  readonly #droppedTaskIds = new Set<string>();
  #watchdog: NodeJS.Timeout | undefined;
  #lastTickAt = 0;

  constructor(deps: TurnDeps) {
    this.#deps = deps;
  }

  all(): CloudActiveTask[] {
    return [...this.#active.values()];
  }

  of(conversationId: string | undefined): CloudActiveTask | undefined {
    return conversationId === undefined ? undefined : this.#active.get(conversationId);
  }

  withTaskId(taskId: string | undefined): CloudActiveTask | undefined {
    return this.all().find((task) => task.taskId === taskId);
  }

  isRunning(task: CloudActiveTask): boolean {
    return this.#active.get(task.conversationId) === task;
  }

  isDropped(taskId: string | undefined): boolean {
    return taskId !== undefined && this.#droppedTaskIds.has(taskId);
  }

  begin(task: CloudActiveTask): void {
    this.#active.set(task.conversationId, task);
    this.#droppedTaskIds.delete(task.taskId);
    if (this.#watchdog) return;
    this.#lastTickAt = Date.now();
    this.#watchdog = setInterval(() => this.#checkWatchdog(), CLOUD_TASK_WATCHDOG_TICK_MS).unref();
  }

  /** Removes the turn without an event. Returns false if it had already ended. */
  forget(task: CloudActiveTask): boolean {
    if (!this.isRunning(task)) return false;
    this.#active.delete(task.conversationId);
    this.#deps.conn.discardInFlight(task.taskId);
    this.#droppedTaskIds.add(task.taskId);
    const [oldest] = this.#droppedTaskIds;
    if (this.#droppedTaskIds.size > DROPPED_TASK_IDS_CAP) this.#droppedTaskIds.delete(oldest!);
    if (this.#active.size === 0) {
      clearInterval(this.#watchdog);
      this.#watchdog = undefined;
    }
    return true;
  }

  abort(task: CloudActiveTask): void {
    // The answer is complete, and only its files were being waited for.
    if (task.finalized) return this.#complete(task);
    if (!this.forget(task)) return;
    const { conversationId, sessionId, taskId } = task;
    this.#deps.conn.sendCloudCancel(sessionId, taskId);
    this.#deps.reportSink?.endTurn({ conversationId, runId: taskId, ok: false, aborted: true });
    this.#deps.emit({ type: 'aborted', conversationId, runId: taskId });
  }

  /** Never fails a turn whose answer is complete. */
  fail(task: CloudActiveTask, error: string, options: { cancel?: boolean; errorMessage?: string } = {}): void {
    // The client closes the socket after a final status, which is no failure if the answer is there.
    if (isAnswered(task)) return void this.finalize(task);
    if (!this.forget(task)) return;
    const { conversationId, sessionId, taskId } = task;
    const { cancel, errorMessage } = options;
    if (cancel) this.#deps.conn.sendCloudCancel(sessionId, taskId);
    this.#deps.reportSink?.endTurn({ conversationId, runId: taskId, ok: false });
    this.#deps.emit({ type: 'error', conversationId, runId: taskId, error, ...(errorMessage && { errorMessage }) });
  }

  /** Waits for nothing, because the application may be quitting. */
  endAll(error: string): void {
    for (const task of this.all()) {
      if (isAnswered(task)) this.#complete(task);
      else this.fail(task, error, { cancel: true });
    }
  }

  async finalize(task: CloudActiveTask): Promise<void> {
    if (task.finalized) return;
    task.finalized = true;
    const files = Promise.allSettled(task.files.map(({ arrival }) => arrival));
    await Promise.race([files, delay(FILES_WAIT_MS)]);
    this.#complete(task);
  }

  /** Stores the answer. A file that isn't here yet takes its place once it is, since a large one may take minutes. */
  #complete(task: CloudActiveTask): void {
    if (!this.forget(task)) return;
    const { store } = this.#deps;
    const { conversationId, taskId, text, references, syncInteractionId } = task;
    // A failed download may have been retried with success while the turn went on.
    const files = store.localizeFileBlocks(task.files.map(({ block }) => block));
    const message = store.appendAssistantMessage(
      conversationId,
      text,
      files,
      references,
      task.leadingBlocks(),
      syncInteractionId,
      `${taskId}:assistant`,
    );
    this.#deps.reportSink?.endTurn({ conversationId, runId: taskId, ok: true });
    this.#deps.emit({ type: 'done', conversationId, runId: taskId, message });
  }

  #checkWatchdog(): void {
    const now = Date.now();
    const lateMs = now - this.#lastTickAt - CLOUD_TASK_WATCHDOG_TICK_MS;
    this.#lastTickAt = now;
    this.#deps.conn.checkConnection();
    if (lateMs > SLEEP_MS) return this.#excuseSleep(lateMs);
    for (const task of this.all()) {
      const { startedAt, lastFrameAt, sleptMs } = task;
      const runningMs = now - startedAt - sleptMs;
      const isOverdue = lastFrameAt
        ? now - lastFrameAt >= CLOUD_TASK_IDLE_TIMEOUT_MS
        : runningMs >= CLOUD_TASK_FIRST_FRAME_TIMEOUT_MS;
      if (isOverdue || runningMs >= CLOUD_TASK_MAX_DURATION_MS) {
        this.fail(task, CLOUD_TASK_TIMEOUT_TEXT, { cancel: true });
      }
    }
  }

  /** The cloud went on working during the sleep, and its replies may be waiting to be read. */
  #excuseSleep(sleptMs: number): void {
    for (const task of this.all()) {
      task.sleptMs += sleptMs;
      if (task.lastFrameAt) task.lastFrameAt += sleptMs;
    }
  }
}

const isAnswered = (task: CloudActiveTask) =>
  task.finalized || (task.isReportedComplete && task.answerSoFar() !== undefined);
