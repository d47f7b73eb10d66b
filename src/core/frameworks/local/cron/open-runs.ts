import { randomUUID } from 'node:crypto';
import { type GatewayCronJobRow, mapRunStatus } from '#core/cron';
import type { Turn, TurnRegister, TurnStart } from '#core/turns';
import { type PermissionProfile, isStricter } from '#shared/chat/permission';
import type { CronRun } from '#shared/cron/cron';
import type { RunSelection } from '#shared/cron/select-runs';
import { BoundedMap } from '#shared/lib/bounded-map';
import { isInternalDovrinSessionId } from '../sessions/sessions-rows.ts';
import type { AgentPermissions } from '../turns/permissions.ts';
import { APPROVED_PROFILE } from './task-approvals.ts';

/** For a job that the user hasn't approved. Its tools are stopped where a turn would ask. */
const UNAPPROVED_PROFILE: PermissionProfile = 'default';

/** How long before it is due a job's run gets its permissions. */
export const RUN_LEAD_MS = 20_000;
/** How often the gateway's list is read until it names each run's conversation, so that it is soon shown, and afterwards. */
const DUE_INTERVAL_MS = 1000;
const LOOK_INTERVAL_MS = 5000;
/** The gateway lists all of its runs each time. If that takes long, the next look waits this many times as long. */
const PAUSE_PER_LOOK = 20;
const LONGEST_INTERVAL_MS = 15_000;
/** Any open run is among the newest. */
const NEWEST_RUNS = 1000;
/** How long the push of an end may take. */
const PUSH_TIMEOUT_MS = 5000;
/** Long enough for a gateway that checks its jobs once a minute. */
const START_TIMEOUT_MS = 2 * 60_000;
const JUST_BEGUN_MS = 30_000;
/** The gateway and the agent may store whole seconds. */
export const CLOCK_TOLERANCE_MS = 1000;

export interface OpenRun {
  /** As it was when the run began. The gateway deletes a one-time job after its run. */
  job: GatewayCronJobRow;
  /** "sending" while the run is only due. Once the run has been seen, its turn has its id. */
  turn: Turn;
  since: number;
  /** The last time during the run when a stricter profile than its own was in force. */
  restriction?: Restriction;
  /** Whether the user has stopped the run. */
  isStopped?: boolean;
  /** Whether the job was switched off, because the user hasn't approved it. It may have begun just before. */
  isWithdrawn?: boolean;
  /** When the gateway's list first had the run as finished. Usually the push of its end arrives soon after that. */
  listedAsOverAt?: number;
}

export interface Restriction {
  /** Undefined if the run began unexpectedly, before it had its own profile. */
  by?: Turn;
  from: number;
  until?: number;
}

export interface OpenRunsDeps {
  turns: Pick<TurnRegister, 'begin' | 'all' | 'profileInForce' | 'onChange'>;
  permissions: Pick<AgentPermissions, 'begin'>;
  /** Returns the gateway's runs, newest first. */
  listRuns(wanted: RunSelection): Promise<CronRun[]>;
  /** Returns undefined if the user hasn't approved what the job does now. */
  profileOf(job: GatewayCronJobRow): Promise<PermissionProfile | undefined>;
  /** Returns undefined if the job is gone. */
  findJob(jobId: string): Promise<GatewayCronJobRow | undefined>;
  /** Called when that list knows of a start or an end that wasn't pushed. */
  onMissedPush(run: CronRun, isOver: boolean): void;
  /** Called when the gateway hasn't run a job that was due. */
  onNeverBegun(job: GatewayCronJobRow): void;
  /** Aborted when the user's session ends. */
  signal: AbortSignal;
}

/** The runs that the gateway has started or is about to start. Each has its permissions until it ends. */
export class OpenRuns {
  readonly #deps: OpenRunsDeps;
  readonly #runs = new Set<OpenRun>();
  readonly #endedIds = new BoundedMap<true>();
  #nextLook: NodeJS.Timeout | undefined;
  #lastLookMs = 0;

  constructor(deps: OpenRunsDeps) {
    this.#deps = deps;
    deps.turns.onChange(() => this.#noteRestrictions(), deps.signal);
  }

  all(): OpenRun[] {
    return [...this.#runs];
  }

  get(runId: string): OpenRun | undefined {
    return this.all().find(({ turn }) => turn.id === runId);
  }

  /** Also finds a run that is only due, because it may end before it is seen. */
  find(jobId: string, runId: string): OpenRun | undefined {
    return this.get(runId) ?? this.all().find((run) => run.job.id === jobId && isDue(run));
  }

  /** Call it before the job is due. */
  async expect(job: GatewayCronJobRow): Promise<void> {
    // A task that was created for this very minute has begun already.
    const hasBegun = this.all().some((run) => run.job.id === job.id && Date.now() - run.since < JUST_BEGUN_MS);
    if (!hasBegun) await this.#open(job, { id: randomUUID() }, await this.#profileOf(job));
  }

  /** Sends the user's request after which the gateway runs the job at once. Omit the job if the request creates it. */
  async start(
    request: () => Promise<GatewayCronJobRow>,
    job: GatewayCronJobRow = { id: '' },
    profile = APPROVED_PROFILE,
  ): Promise<GatewayCronJobRow> {
    const run = await this.#open(job, { id: randomUUID() }, profile);
    try {
      run.job = await request();
      return run.job;
    } catch (error) {
      this.end(run, 'error');
      throw error;
    }
  }

  /** The gateway has started the run. Its conversation may become known later. */
  async see(jobId: string, start: Omit<TurnStart, 'starter'>): Promise<OpenRun> {
    const run = this.get(start.id) ?? (await this.#begin(jobId, start));
    run.turn.conversationId ??= start.conversationId;
    run.turn.accept();
    return run;
  }

  /** Call it before a job is switched off because the user hasn't approved it. */
  async withdraw(job: GatewayCronJobRow): Promise<void> {
    const known = this.all().filter((run) => run.job.id === job.id);
    // A run that has begun unnoticed is found in the gateway's list.
    const runs = known.length > 0 ? known : [await this.#open(job, { id: randomUUID() }, UNAPPROVED_PROFILE)];
    for (const run of runs) {
      run.isWithdrawn = true;
      run.restriction = undefined;
      run.turn.profile = UNAPPROVED_PROFILE;
    }
    // Until then, other turns are restricted too.
    this.#lookAfter(DUE_INTERVAL_MS);
  }

  /** Pass the id of a run that ends before it has been seen. */
  end(run: OpenRun, ending: 'done' | 'error', runId = run.turn.id): void {
    this.#runs.delete(run);
    this.#endedIds.set(runId, true);
    run.turn.end(ending);
  }

  /** Call it before the user's stop is sent. Returns a function for the case that the agent refuses to stop. */
  noteStop(conversationId: string): () => void {
    const stopped = this.all().filter(({ turn }) => turn.conversationId === conversationId);
    for (const run of stopped) run.isStopped = true;
    return () => {
      for (const run of stopped) run.isStopped = false;
    };
  }

  /** The job may have changed since it was expected, so its approval is looked up again. */
  async #begin(jobId: string, start: Omit<TurnStart, 'starter'>): Promise<OpenRun> {
    const { turns, findJob } = this.#deps;
    const job = await findJob(jobId).catch(() => undefined);
    const profile = job && (await this.#profileOf(job));
    const run = this.find(jobId, start.id);
    if (!run) {
      const unexpected = await this.#open(job ?? { id: jobId }, start, profile ?? UNAPPROVED_PROFILE);
      const isLate = isStricter(UNAPPROVED_PROFILE, profile);
      if (isLate) unexpected.restriction ??= { from: start.startedAt ?? unexpected.since, until: Date.now() };
      return unexpected;
    }
    const { turn } = run;
    run.turn = turns.begin({ ...start, starter: 'schedule' });
    run.turn.profile = profile ?? turn.profile;
    run.turn.stopReason = turn.stopReason;
    turn.end('done');
    return run;
  }

  /** A job whose approval can't be read counts as not approved. */
  async #profileOf(job: GatewayCronJobRow): Promise<PermissionProfile> {
    return (await this.#deps.profileOf(job).catch(() => undefined)) ?? UNAPPROVED_PROFILE;
  }

  /** The only place where the gateway's runs get their permissions. A stricter profile of another turn still wins. */
  async #open(
    job: GatewayCronJobRow,
    start: Omit<TurnStart, 'starter'>,
    runProfile: PermissionProfile,
  ): Promise<OpenRun> {
    const { turns, permissions } = this.#deps;
    const run: OpenRun = { job, turn: turns.begin({ ...start, starter: 'schedule' }), since: Date.now() };
    this.#runs.add(run);
    this.#lookAfter(DUE_INTERVAL_MS);
    // On failure the earlier profile stays active, and the writer logs the error.
    await permissions.begin(run.turn, runProfile).catch(() => undefined);
    return run;
  }

  #noteRestrictions(): void {
    if (this.#runs.size === 0) return;
    const { turns } = this.#deps;
    const profile = turns.profileInForce;
    const strictest = turns.all().find((turn) => turn.profileInUse === profile);
    for (const run of this.#runs) {
      const by = isStricter(profile, run.turn.profile) && strictest;
      const last = run.restriction;
      if (by) run.restriction = { by, from: last && !last.until ? last.from : Date.now() };
      else if (last) last.until ??= Date.now();
    }
  }

  /** Looks the runs up in the gateway's list, because a gateway need not push a start, and may miss an end. */
  #lookAfter(waitMs: number): void {
    clearTimeout(this.#nextLook);
    const look = setTimeout(async () => {
      const isFollowing = () => this.#runs.size > 0 && !this.#deps.signal.aborted;
      // Listing the runs would start a gateway that has been stopped.
      if (!isFollowing()) return;
      const startedAt = performance.now();
      this.#compare(await this.#deps.listRuns({ limit: NEWEST_RUNS }).catch(() => []));
      const lookMs = performance.now() - startedAt;
      // A single slow look may have waited for the gateway to start.
      const pause = Math.min(PAUSE_PER_LOOK * Math.min(lookMs, this.#lastLookMs), LONGEST_INTERVAL_MS);
      this.#lastLookMs = lookMs;
      const interval = this.all().every(({ turn }) => turn.conversationId) ? LOOK_INTERVAL_MS : DUE_INTERVAL_MS;
      // A run that was opened meanwhile is looked up soon.
      if (isFollowing() && this.#nextLook === look) this.#lookAfter(Math.max(interval, pause));
    }, waitMs).unref();
    this.#nextLook = look;
  }

  #compare(listed: readonly CronRun[]): void {
    for (const run of this.#runs) {
      // The oldest, if the job has begun again since.
      const row = listed.findLast((each) => (isDue(run) ? this.#isStartOf(run, each) : each.id === run.turn.id));
      const status = mapRunStatus(row?.status);
      const isOver = status === 'success' || status === 'failed';
      if (isOver) run.listedAsOverAt ??= Date.now();
      // The list may have a run a moment before its conversation, without which it can be neither shown nor stopped.
      const isUnseen = isDue(run) || (row && !run.turn.conversationId && conversationOf(row));
      const isMissed = isOver ? Date.now() - run.listedAsOverAt! >= PUSH_TIMEOUT_MS : isUnseen;
      if (row && isMissed) this.#deps.onMissedPush(row, isOver);
      const isOverdue = run.isWithdrawn || Date.now() - run.since > START_TIMEOUT_MS;
      if (row || !isDue(run) || !isOverdue) continue;
      this.end(run, 'done');
      const isExpected = this.all().some((other) => other.job.id === run.job.id);
      if (!run.isWithdrawn && !isExpected) this.#deps.onNeverBegun(run.job);
    }
  }

  #isStartOf({ job, since }: OpenRun, { id, taskId, startedAt }: CronRun): boolean {
    return taskId === job.id && startedAt >= since - CLOCK_TOLERANCE_MS && !this.get(id) && !this.#endedIds.has(id);
  }
}

function isDue({ turn }: OpenRun): boolean {
  return turn.state === 'sending';
}

/** Returns undefined for a run that only appears in the run list, because it failed before it had a conversation. */
export function conversationOf({ sessionId }: { sessionId?: string }): string | undefined {
  return sessionId && !isInternalDovrinSessionId(sessionId) ? sessionId : undefined;
}
