import { type Log, formatError } from '#core/base';
import type { CronJobRpc, GatewayCronJobRow } from '#core/cron';
import type { TurnRegister } from '#core/turns';
import { type PermissionProfile, isStricter } from '#shared/chat/permission';
import { delay } from '#shared/lib/async';
import { cutText } from '#shared/lib/cut-text';
import { HISTORY_CURSOR_PAGE_SIZE, type HistoryClient, readPagedHistory } from '../history/history-records.ts';
import type { LocalSessions } from '../sessions/sessions.ts';
import type { OpenRun, Restriction } from './open-runs.ts';
import { type StopCause, stopCause } from './stop-cause.ts';
import { APPROVED_PROFILE } from './task-approvals.ts';

const TITLE_LENGTH = 30;
/** The gateway may push the end of a run before the agent has recorded it. */
const HISTORY_ATTEMPTS = 5;
const HISTORY_RETRY_MS = 400;
/** Questions that the user has queued in the conversation are sent first. */
const QUEUE_MS = 1000;

export interface BlockedRunsDeps {
  rpc(): Promise<CronJobRpc>;
  history: HistoryClient;
  sessions: Pick<LocalSessions, 'isDeleted' | 'titleOf'>;
  turns: Pick<TurnRegister, 'of' | 'profileInForce' | 'onChange'>;
  /** Runs a job without the gateway. */
  fireCronJob(job: GatewayCronJobRow): Promise<void>;
  /** Aborted when the user signs out or quits, after which nothing is repeated. */
  signal: AbortSignal;
  log: Log;
}

export interface Blockage {
  /** Tells the user what stopped the run, and what happens next. */
  text: string;
  /** When the run can be repeated, or undefined if it can't. */
  repeatAfter?: 'other-task' | 'question';
}

interface RunPlace {
  conversationId: string;
  runId: string;
}

interface Waiting {
  job: GatewayCronJobRow;
  profile: PermissionProfile;
  conversationId: string;
  repeatAfter: 'other-task' | 'question';
}

/**
 * Runs that failed because another turn works with a stricter profile, because they began before they had their
 * permissions, or because the agent was still busy with a question in the task's conversation. Those that did nothing yet
 * are repeated.
 */
export class BlockedRuns {
  readonly #deps: BlockedRunsDeps;
  /** The runs to repeat, by job id. */
  readonly #waiting = new Map<string, Waiting>();
  /** The ids of the jobs that the user has deleted. */
  readonly #deletedJobs = new Set<string>();

  constructor(deps: BlockedRunsDeps) {
    this.#deps = deps;
    deps.turns.onChange(() => this.#repeatIfFree(), deps.signal);
  }

  /** Call it before the user's task is deleted. Its runs are not repeated after that. */
  noteDeletion(jobId: string): void {
    this.#deletedJobs.add(jobId);
  }

  /** Returns undefined if the run failed for another reason. */
  async explain({ job, restriction, isStopped }: OpenRun, run: RunPlace): Promise<Blockage | undefined> {
    // If the task's previous run takes that long, another one right after it is of no use.
    const isBusy = this.#deps.turns.of(run.conversationId).some(({ starter }) => starter !== 'schedule');
    if ((!restriction && !isBusy) || isStopped || this.#deletedJobs.has(job.id)) return undefined;
    const cause = await this.#causeOf(run, restriction);
    if (cause === 'not-recorded' && isBusy) {
      const text = '到执行时间时，助手还在处理这个对话里的问题。只要没有退出应用或账号，处理完后会自动重新执行。';
      return { text, repeatAfter: 'question' };
    }
    if (!restriction || cause === 'other' || cause === 'not-recorded') return undefined;
    const { by } = restriction;
    const canRepeat = cause === 'permission';
    if (!by) {
      const reason = '执行开始时，应用还没能给它权限（例如电脑刚从睡眠中恢复），需要确认的操作因此停下了。';
      return canRepeat
        ? { text: `${reason}只要没有退出应用或账号，这次执行会自动重新开始。`, repeatAfter: 'other-task' }
        : { text: `${reason}请在任务的对话里让助手继续。` };
    }
    const title = by.conversationId && (await this.#deps.sessions.titleOf(by.conversationId).catch(() => undefined));
    const name = `「${title || cutText(by.text.trim(), TITLE_LENGTH) || '另一个任务'}」`;
    const reason = `执行期间，任务${name}也在运行，它的权限设置更严格，需要确认的操作因此停下了。`;
    return canRepeat
      ? {
          text: `${reason}只要没有退出应用或账号，它结束或等你确认时，这次执行会自动重新开始。`,
          repeatAfter: 'other-task',
        }
      : { text: `${reason}请等它结束后，在任务的对话里让助手继续。` };
  }

  /** Runs the job again as soon as no stricter profile is in force and its conversation is free. */
  repeat({ job, turn }: OpenRun, conversationId: string, repeatAfter: Waiting['repeatAfter']): void {
    this.#wait({ job, profile: turn.profile ?? APPROVED_PROFILE, conversationId, repeatAfter });
  }

  #wait(waiting: Waiting): void {
    this.#waiting.set(waiting.job.id, waiting);
    this.#repeatIfFree();
  }

  #repeatIfFree(): void {
    const { turns, log } = this.#deps;
    for (const [jobId, waiting] of this.#waiting) {
      const others = turns.of(waiting.conversationId);
      // The task has run again, or the user has gone on with the stopped run. A refused one left nothing to go on with.
      const isReplaced = others.some(({ starter }) => starter === 'schedule' || waiting.repeatAfter === 'other-task');
      const isFree = others.length === 0 && !isStricter(turns.profileInForce, waiting.profile);
      if (isReplaced || isFree) this.#waiting.delete(jobId);
      if (isReplaced || !isFree) continue;
      this.#repeat(waiting).catch((error) => {
        log.warn(`[cron] 定时任务未能重新执行 id=${jobId}: ${formatError(error)}`);
      });
    }
  }

  async #repeat(waiting: Waiting): Promise<void> {
    const { job, conversationId, repeatAfter } = waiting;
    if (repeatAfter === 'question') {
      await delay(QUEUE_MS);
      if (this.#deps.turns.of(conversationId).length > 0) return this.#wait(waiting);
    }
    const current = await (await this.#deps.rpc()).get(job.id);
    const isUnwanted = this.#deletedJobs.has(job.id) || this.#deps.sessions.isDeleted(conversationId);
    if (isUnwanted || this.#deps.signal.aborted) return;
    const isPaused = current?.enabled === false && !current.expired && job.enabled !== false;
    // The gateway has deleted a one-time job after its run. Any other job was deleted elsewhere.
    if (isPaused || (!current && !job.delete_after_run)) return;
    await this.#deps.fireCronJob(current ?? job);
  }

  async #causeOf({ conversationId, runId }: RunPlace, restriction: Restriction | undefined): Promise<StopCause> {
    const { history } = this.#deps;
    for (let attempt = 1; ; attempt += 1) {
      const cause = await readPagedHistory(history, conversationId, HISTORY_CURSOR_PAGE_SIZE, { strict: true }).then(
        ({ records }) => stopCause(records, runId, restriction),
        () => 'permission-midway' as const,
      );
      if (cause === 'permission' || cause === 'other' || attempt === HISTORY_ATTEMPTS) return cause;
      await delay(HISTORY_RETRY_MS);
    }
  }
}
