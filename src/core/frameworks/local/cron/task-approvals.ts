import { createHash, randomUUID } from 'node:crypto';
import {
  type ApprovedTask,
  type CronJobFileStore,
  type CronJobMeta,
  type CronJobMetaStore,
  type GatewayCronJobRow,
  reconcileCronMetaFromGateway,
  resolveDesktopCronExpr,
  secondsToMs,
  toGatewayFiveFieldCron,
} from '#core/cron';
import type { TurnRegister } from '#core/turns';
import type { PermissionProfile } from '#shared/chat/permission';
import type { ApprovalRequest } from '#shared/chat/questions';
import { SerialQueue } from '#shared/lib/async';
import { idOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { FrameworkError } from '../../errors.ts';
import { Recent } from '../link/recent.ts';
import { isRefusal } from '../questions/question-data.ts';

/** An agent may put a namespace before the name. */
const CRON_TOOL = /(?:^|__|[./:])cron(?:_|$)/i;
const APPROVALS_MAX = 5;

export interface TaskApprovalsDeps {
  meta: CronJobMetaStore;
  jobs: Pick<CronJobFileStore, 'list'>;
  turns: Pick<TurnRegister, 'profileInForce' | 'onChange'>;
  /** Aborted when the user's session ends. */
  signal: AbortSignal;
}

/**
 * Knows which jobs may run with full access: those whose text and schedule the user has saved or approved, and those
 * that come from a turn which works without asking. Otherwise an agent that has to ask could create a job that needn't.
 */
export class TaskApprovals {
  readonly #deps: TaskApprovalsDeps;
  /** The texts of each form and card that the user has accepted, until its job appears. */
  readonly #accepted = new Recent<ReadonlySet<string>>();
  /** What has appeared without an approval. A later turn that works without asking must not approve it. */
  readonly #refused = new Set<string>();
  readonly #reviews = new SerialQueue();
  #isPrepared = false;
  #profile: PermissionProfile | undefined;

  constructor(deps: TaskApprovalsDeps) {
    this.#deps = deps;
    deps.turns.onChange(() => this.#followTurns(), deps.signal);
  }

  /** Sends the request that stores a job with the values that the user has saved. */
  async save(values: object, request: () => Promise<GatewayCronJobRow>): Promise<GatewayCronJobRow> {
    // The job may appear before the response, and also if the response is lost.
    const id = randomUUID();
    this.#accepted.set(id, new Set(textsIn(values)));
    const job = await request();
    const approve = async () => {
      await this.#prepare();
      this.#store(job, [describe(job, this.#deps.meta.state.get(job.id))]);
      this.#accepted.delete(id);
    };
    // If that can't be stored now, a later review finds what the user has accepted.
    await this.#reviews.run(approve).catch(() => undefined);
    return job;
  }

  /** The user has answered the card of a tool call. */
  noteAnswer({ id, presentation }: ApprovalRequest, label: string): void {
    const { toolName = '', commandText = '' } = presentation;
    if (isRefusal(label)) this.#accepted.delete(id);
    else if (CRON_TOOL.test(toolName)) this.#accepted.set(id, new Set(textsIn(parseJson(commandText))));
  }

  /** The user has deleted the task. Another one with its id is a new one. */
  forget(jobId: string): void {
    if (this.#deps.meta.state.has(jobId)) this.#store({ id: jobId }, []);
  }

  async isApproved(job: GatewayCronJobRow): Promise<boolean> {
    return (await this.review([job])).has(job.id);
  }

  /** Throws if the job must not run yet. */
  async require(job: GatewayCronJobRow): Promise<void> {
    if (await this.isApproved(job)) return;
    throw new FrameworkError('这个任务由智能体创建或修改，请先查看内容并启用它', 'TASK_NOT_APPROVED');
  }

  /** Returns the ids of the approved jobs. Rejects if the stored approvals can't be read. */
  review(jobs: readonly GatewayCronJobRow[]): Promise<ReadonlySet<string>> {
    return this.#reviews.run(async () => {
      await this.#prepare();
      return this.#judge(jobs, worksUnasked(this.#profile));
    });
  }

  /** What has changed so far came from the turns so far, so it is reviewed before others get to work. */
  #followTurns(): void {
    const earlier = this.#profile;
    this.#profile = this.#deps.turns.profileInForce;
    if (!earlier || this.#profile === earlier) return;
    const review = async () => {
      await this.#prepare();
      this.#judge(await this.#deps.jobs.list(), worksUnasked(earlier));
    };
    this.#reviews.run(review).catch(() => undefined);
  }

  /** Without any stored approval, an earlier version has run or the records are lost. All jobs are the user's then. */
  async #prepare(): Promise<void> {
    if (this.#isPrepared) return;
    const metas = await this.#deps.meta.read();
    const hasApprovals = [...metas.values()].some(({ approvals }) => approvals);
    this.#judge(await this.#deps.jobs.list(), !hasApprovals);
    this.#isPrepared = true;
  }

  /** `isTrusted` says whether what is new here comes from somebody who needn't ask. */
  #judge(jobs: readonly GatewayCronJobRow[], isTrusted: boolean): ReadonlySet<string> {
    return new Set(jobs.filter((job) => this.#judgeOne(job, isTrusted)).map(({ id }) => id));
  }

  #judgeOne(job: GatewayCronJobRow, isTrusted: boolean): boolean {
    const meta = this.#deps.meta.state.get(job.id);
    const task = describe(job, meta);
    const own = meta?.approvals?.filter(({ createdAt }) => isSameTime(createdAt, task.createdAt)) ?? [];
    if (own.some(({ text, schedule }) => text === task.text && schedule === task.schedule)) return true;
    const key = JSON.stringify([job.id, task]);
    if (this.#takeAccepted(job, task, own.at(-1))) {
      this.#store(job, [task]);
    } else if (isTrusted && !this.#refused.has(key)) {
      // The table's file may lag behind the gateway, so this need not be the newest content.
      this.#store(job, [...own, task].slice(-APPROVALS_MAX));
    } else {
      this.#refused.add(key);
      if (!meta?.approvals) this.#store(job, []);
      return false;
    }
    return true;
  }

  #store(job: GatewayCronJobRow, approvals: readonly ApprovedTask[]): void {
    this.#deps.meta.note((metas) =>
      new Map(metas).set(job.id, { ...reconcileCronMetaFromGateway(job, metas.get(job.id)), approvals }),
    );
  }

  /** Returns whether the user has accepted this text with this schedule, which counts once. */
  #takeAccepted(job: GatewayCronJobRow, task: ApprovedTask, last: ApprovedTask | undefined): boolean {
    const expression = expressionOf(job, this.#deps.meta.state.get(job.id));
    for (const [id, texts] of this.#accepted) {
      // The card of a change may name only the job and what changes.
      const earlier = texts.has(job.id) ? last : undefined;
      const hasText = texts.has(textOfJob(job)) || earlier?.text === task.text;
      const hasSchedule = [...texts].some((text) => toGatewayFiveFieldCron(text) === expression);
      if (hasText && (hasSchedule || earlier?.schedule === task.schedule)) return this.#accepted.delete(id);
    }
    return false;
  }
}

function worksUnasked(profile: PermissionProfile | undefined): boolean {
  return profile === 'auto_approve' || profile === 'full_access';
}

/** A gateway may store whole seconds, or not report the time in every response. */
function isSameTime(a: number | undefined, b: number | undefined): boolean {
  return a === undefined || b === undefined || Math.abs(a - b) <= 1000;
}

/** A gateway may tidy the text that it stores. */
function withoutExtraSpace(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim();
}

function textOfJob({ description, name }: GatewayCronJobRow): string {
  return withoutExtraSpace(textOf(description) ?? name ?? '');
}

function expressionOf(job: GatewayCronJobRow, meta: CronJobMeta | undefined): string {
  return toGatewayFiveFieldCron(resolveDesktopCronExpr(job, meta));
}

function describe(job: GatewayCronJobRow, meta: CronJobMeta | undefined): ApprovedTask {
  const createdAt = secondsToMs(job.created_at);
  return {
    text: createHash('sha256').update(textOfJob(job)).digest('hex'),
    schedule: [expressionOf(job, meta), textOf(job.timezone) ?? ''].join(' '),
    ...(createdAt !== undefined && { createdAt }),
  };
}

/** Returns all texts in a record, however deep. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'object' && value !== null) return Object.values(value).flatMap(textsIn);
  const text = idOf(value);
  return text === undefined ? [] : [withoutExtraSpace(text)];
}
