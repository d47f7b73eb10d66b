import { createHash, randomUUID } from 'node:crypto';
import {
  type ApprovedTask,
  type CronJobFileStore,
  type CronJobMeta,
  type CronJobMetaStore,
  type CronJobPatch,
  type GatewayCronJobRow,
  namesSchedule,
  reconcileCronMetaFromGateway,
  resolveDesktopCronExpr,
  secondsToMs,
  toGatewayFiveFieldCron,
} from '#core/cron';
import type { TurnRegister } from '#core/turns';
import { DEFAULT_SESSION_PERMISSION, type PermissionProfile } from '#shared/chat/permission';
import type { ApprovalRequest } from '#shared/chat/questions';
import { isSameCron } from '#shared/cron/read-cron';
import { SerialQueue } from '#shared/lib/async';
import { BoundedMap } from '#shared/lib/bounded-map';
import { idOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { FrameworkError } from '../../errors.ts';
import { isCronTool, isRefusal } from '../questions/question-data.ts';

const APPROVALS_MAX = 5;
/** Runs are unattended, so nobody can approve tools. */
export const APPROVED_PROFILE: PermissionProfile = 'full_access';

type JobProfiles = ReadonlyMap<string, PermissionProfile>;

/** A tool call of a local conversation. */
interface ToolCall {
  conversationId: string;
  toolCallId: string;
  toolName: string;
  input?: unknown;
}

export interface TaskApprovalsDeps {
  meta: CronJobMetaStore;
  jobs: Pick<CronJobFileStore, 'list'>;
  turns: Pick<TurnRegister, 'profileInForce' | 'onChange'>;
  /** Aborted when the user's session ends. */
  signal: AbortSignal;
}

/**
 * Knows what each job may do. It has full access if the user has saved or approved its text and schedule, and the
 * profile of its turn if that works without asking. Otherwise an agent could create a job that may do more than itself.
 */
export class TaskApprovals {
  readonly #deps: TaskApprovalsDeps;
  /** The texts of each form and card that the user has accepted, until its job appears. */
  readonly #accepted = new BoundedMap<ReadonlySet<string>>();
  /** The texts of the calls that may have created a job, and where they were made. */
  readonly #calls = new BoundedMap<{ conversationId: string; texts: ReadonlySet<string> }>();
  /** What has appeared without an approval. A later turn that works without asking must not approve it. */
  readonly #refused = new Set<string>();
  readonly #reviews = new SerialQueue();
  #isPrepared = false;
  #profile: PermissionProfile | undefined;

  constructor(deps: TaskApprovalsDeps) {
    this.#deps = deps;
    deps.turns.onChange(() => this.#followTurns(), deps.signal);
  }

  /** Sends the request with which the user changes a job, or creates it if `known` is empty. */
  async save(
    known: CronJobPatch,
    changes: CronJobPatch,
    request: () => Promise<GatewayCronJobRow>,
    profile = APPROVED_PROFILE,
  ): Promise<GatewayCronJobRow> {
    const saved = { ...known, ...changes };
    // The job may appear before the response, and also if the response is lost.
    const id = randomUUID();
    this.#accepted.set(id, new Set(textsIn(saved)));
    const job = await request();
    const approve = async () => {
      await this.#prepare();
      const approvalOf = (form: CronJobPatch): ApprovedTask => ({
        ...withProfile(describe({ ...form, id: job.id }, this.#deps.meta.state.get(job.id)), profile),
        ...(saved.enabled === false && { isOff: true }),
      });
      // The gateway may store what it was sent in its own way. Any other difference is a change by the agent.
      const rewritten = Object.entries(job).filter(([field]) => field in changes);
      const asSent = approvalOf(saved);
      const asStored = approvalOf({ ...saved, ...Object.fromEntries(rewritten) });
      this.#store(job, isSameTask(asSent, asStored) ? [asSent] : [asSent, asStored]);
      this.#accepted.delete(id);
    };
    // If that can't be stored now, a later review finds what the user has accepted.
    await this.#reviews.run(approve).catch(() => undefined);
    return job;
  }

  /** The user has answered the card of a tool call. */
  noteAnswer({ id, conversationId, presentation }: ApprovalRequest, label: string): void {
    const { toolName = '', commandText = '', toolCallId = id } = presentation;
    if (isRefusal(label)) {
      this.#accepted.delete(id);
      this.#calls.delete(toolCallId);
    } else if (isCronTool(toolName)) {
      const input = parseJson(commandText);
      this.#accepted.set(id, new Set(textsIn(input)));
      // The events of the phone's turns don't pass here.
      this.noteCall({ conversationId, toolCallId, toolName, input });
    }
  }

  /** Call it before the tool runs. */
  noteCall({ conversationId, toolCallId, toolName, input }: ToolCall): void {
    if (!isCronTool(toolName)) return;
    this.#calls.set(toolCallId, { conversationId, texts: new Set(textsIn(input)) });
  }

  /** Returns the conversation in which the agent has created the job, unless several have asked for the same. */
  conversationOf(job: GatewayCronJobRow): string | undefined {
    const meta = this.#deps.meta.state.get(job.id);
    const calls = [...this.#calls.values()].filter(
      ({ texts }) => texts.has(textOfJob(job)) && hasSchedule(texts, job, meta),
    );
    const [conversationId, ...others] = new Set(calls.map((call) => call.conversationId));
    return others.length === 0 ? conversationId : undefined;
  }

  /** The user has deleted the task. Another one with its id is a new one. */
  forget(jobId: string): void {
    if (this.#deps.meta.state.has(jobId)) this.#store({ id: jobId }, []);
  }

  /** Returns undefined if the user hasn't approved the job. */
  async profileOf(job: GatewayCronJobRow): Promise<PermissionProfile | undefined> {
    return (await this.review([job])).get(job.id);
  }

  /** Returns the profile of the job's runs. Throws if it must not run yet. */
  async require(job: GatewayCronJobRow): Promise<PermissionProfile> {
    const profile = await this.profileOf(job);
    if (profile) return profile;
    throw new FrameworkError('这个任务由助手创建或修改，请先查看内容并启用它', 'TASK_NOT_APPROVED');
  }

  /** Returns the profile of each approved job, by its id. Rejects if the stored approvals can't be read. */
  review(jobs: readonly GatewayCronJobRow[]): Promise<JobProfiles> {
    return this.#reviews.run(async () => {
      await this.#prepare();
      return this.#judge(jobs, unaskedProfile(this.#profile));
    });
  }

  /** What has changed so far came from the turns so far, so it is reviewed before others get to work. */
  #followTurns(): void {
    const earlier = this.#profile;
    this.#profile = this.#deps.turns.profileInForce;
    if (!earlier || this.#profile === earlier) return;
    const review = async () => {
      await this.#prepare();
      this.#judge(await this.#deps.jobs.list(), unaskedProfile(earlier));
    };
    this.#reviews.run(review).catch(() => undefined);
  }

  /** Without any stored approval, an earlier version has run or the records are lost. All jobs are the user's then. */
  async #prepare(): Promise<void> {
    if (this.#isPrepared) return;
    const metas = await this.#deps.meta.read();
    const hasApprovals = [...metas.values()].some(({ approvals }) => approvals);
    this.#judge(await this.#deps.jobs.list(), hasApprovals ? undefined : APPROVED_PROFILE);
    this.#isPrepared = true;
  }

  /** A new job gets `unasked`, the profile of the turns that may create one without asking. */
  #judge(jobs: readonly GatewayCronJobRow[], unasked: PermissionProfile | undefined): JobProfiles {
    const profiles = new Map<string, PermissionProfile>();
    for (const job of jobs) {
      const profile = this.#judgeOne(job, unasked);
      if (profile) profiles.set(job.id, profile);
    }
    return profiles;
  }

  #judgeOne(job: GatewayCronJobRow, unasked: PermissionProfile | undefined): PermissionProfile | undefined {
    const meta = this.#deps.meta.state.get(job.id);
    const task = describe(job, meta);
    const own = meta?.approvals ?? [];
    const known = own.findLast((each) => isSameTask(each, task));
    if (known && (!known.isOff || job.enabled === false)) return known.profile ?? APPROVED_PROFILE;
    const key = JSON.stringify([job.id, task]);
    if (this.#takeAccepted(job, task, own.at(-1))) {
      this.#store(job, [task]);
      return APPROVED_PROFILE;
    }
    if (unasked && !this.#refused.has(key)) {
      // The table's file may lag behind the gateway, so this need not be the newest content.
      this.#store(job, [...own, withProfile(task, unasked)].slice(-APPROVALS_MAX));
      return unasked;
    }
    this.#refused.add(key);
    if (!meta?.approvals) this.#store(job, []);
    return undefined;
  }

  #store(job: GatewayCronJobRow, approvals: readonly ApprovedTask[]): void {
    this.#deps.meta.note((metas) =>
      new Map(metas).set(job.id, { ...reconcileCronMetaFromGateway(job, metas.get(job.id)), approvals }),
    );
  }

  /** Returns whether the user has accepted this text with this schedule, which counts once. */
  #takeAccepted(job: GatewayCronJobRow, task: ApprovedTask, last: ApprovedTask | undefined): boolean {
    const meta = this.#deps.meta.state.get(job.id);
    for (const [id, texts] of this.#accepted) {
      // The card of a change may name only the job and what changes.
      const earlier = texts.has(job.id) ? last : undefined;
      const hasText = texts.has(textOfJob(job)) || earlier?.text === task.text;
      const isScheduled = hasSchedule(texts, job, meta) || (earlier && isSameCron(earlier.schedule, task.schedule));
      if (hasText && isScheduled) return this.#accepted.delete(id);
    }
    return false;
  }
}

function withProfile(task: ApprovedTask, profile: PermissionProfile): ApprovedTask {
  return profile === APPROVED_PROFILE ? task : { ...task, profile };
}

/** Returns undefined for a turn that has to ask. */
function unaskedProfile(profile: PermissionProfile | undefined): PermissionProfile | undefined {
  return profile === DEFAULT_SESSION_PERMISSION ? undefined : profile;
}

function isSameTask(one: ApprovedTask, other: ApprovedTask): boolean {
  return one.text === other.text && isSameCron(one.schedule, other.schedule);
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

function hasSchedule(texts: ReadonlySet<string>, job: GatewayCronJobRow, meta: CronJobMeta | undefined): boolean {
  const stored = {
    expression: expressionOf(job, meta),
    timezone: job.timezone,
    changedAt: secondsToMs(job.created_at),
  };
  return [...texts].some((text) => namesSchedule(text, stored));
}

function describe(job: GatewayCronJobRow, meta: CronJobMeta | undefined): ApprovedTask {
  return {
    text: createHash('sha256').update(textOfJob(job)).digest('hex'),
    // Without the time zone, which the gateway need not report in every response.
    schedule: expressionOf(job, meta),
  };
}

/** Returns all texts in a record, however deep. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'object' && value !== null) return Object.values(value).flatMap(textsIn);
  const text = idOf(value);
  return text === undefined ? [] : [withoutExtraSpace(text)];
}
