import { CRON_MODE_AGENT, CRON_TARGET_WEB, OWN_JOB_FIELD } from '#shared/agent/protocol';
import type { CronTask, CronTaskInput, CronTaskPatch } from '#shared/cron/cron';
import { readCron } from '#shared/cron/read-cron';
import { idOf, itemsOf, textOf, withoutNulls } from '#shared/lib/fields';
import { type CronJobMeta, NEW_JOB_META, clipCronTaskName, clipCronTaskPrompt, compactMeta } from './job-meta.ts';
import { cronExprToSchedule, scheduleToCronExpr, toGatewayFiveFieldCron } from './schedules.ts';

/** 31 February: the gateway stores a job with this expression but never fires it. */
const DESKTOP_PARKED_CRON_EXPR = '59 23 31 2 *';
const DEFAULT_EXPRESSION = '0 9 * * *';

/** A job as stored by the gateway, which may add other fields. Times are in seconds. */
export interface GatewayCronJobRow extends Record<string, unknown> {
  id: string;
  name?: string;
  /** The prompt sent to the agent on each run. */
  description?: string;
  cron_expr?: string;
  timezone?: string;
  targets?: string;
  enabled?: boolean;
  expired?: boolean;
  mode?: string;
  devu_mode?: string;
  delete_after_run?: boolean;
  created_at?: number;
  updated_at?: number;
  workspace_id?: string;
  project_dir?: string;
  last_session_id?: string;
  delivery_session_id?: string;
  desktop_scope?: string;
  desktop_source?: string;
}

export type CronJobPatch = Partial<Omit<GatewayCronJobRow, 'id'>>;

const TEXT_FIELDS = ['name', 'description', 'cron_expr', 'timezone', 'targets', 'last_session_id'] as const;

/** Returns the rows that have an id. The gateway may count its jobs instead of naming them. */
export function gatewayCronJobRows(values: unknown): GatewayCronJobRow[] {
  return itemsOf(values).flatMap((row) => {
    const id = idOf(row.id);
    // The agent creates jobs too, and may name one with a number.
    const odd = TEXT_FIELDS.filter((field) => field in row && typeof row[field] !== 'string');
    const texts = Object.fromEntries(odd.map((field) => [field, idOf(row[field])]));
    return id ? [{ ...withoutNulls(row), ...texts, id }] : [];
  });
}

export function isUserCronJob(row: GatewayCronJobRow): boolean {
  return row[OWN_JOB_FIELD] !== true;
}

/** The gateway assigns the id and timestamps. */
export function toCronJobCreateParams(task: CronTaskInput): CronJobPatch {
  return {
    name: clipCronTaskName(task.name),
    description: clipCronTaskPrompt(task.prompt),
    ...scheduleToCronExpr(task.schedule),
    targets: CRON_TARGET_WEB,
    enabled: task.enabled ?? true,
    mode: CRON_MODE_AGENT,
    devu_mode: task.devuMode ?? 'devu',
  };
}

export function toCronJobPatch({ name, prompt, enabled, schedule }: CronTaskPatch): CronJobPatch {
  return {
    ...(name !== undefined && { name: clipCronTaskName(name) }),
    ...(prompt !== undefined && { description: clipCronTaskPrompt(prompt) }),
    ...(enabled !== undefined && { enabled }),
    ...(schedule && {
      delete_after_run: false,
      ...scheduleToCronExpr(schedule),
      targets: CRON_TARGET_WEB,
      expired: false,
    }),
  };
}

export function mapGatewayCronJob(row: GatewayCronJobRow, meta: CronJobMeta = initialMeta(row)): CronTask {
  const createdAt = secondsToMs(row.created_at) ?? Date.now();
  const updatedAt = secondsToMs(row.updated_at) ?? createdAt;
  return {
    id: row.id,
    name: clipCronTaskName(row.name ?? '') || row.id,
    prompt: resolveCronTaskPrompt(row, meta),
    schedule: cronExprToSchedule({
      expression: resolveDesktopCronExpr(row, meta) || DEFAULT_EXPRESSION,
      timezone: row.timezone,
      deleteAfterRun: row.delete_after_run === true,
      changedAt: updatedAt,
      expired: row.expired === true,
    }),
    enabled: row.enabled !== false && row.expired !== true,
    createdAt,
    updatedAt,
    scope: meta.scope,
    source: meta.source,
    ...(meta.sidebarSessionId && { conversationId: meta.sidebarSessionId }),
  };
}

function initialMeta({ desktop_scope: scope, desktop_source: source }: GatewayCronJobRow): CronJobMeta {
  return { ...NEW_JOB_META, ...(scope === 'cloud-pc' && { scope }), ...(source === 'chat' && { source }) };
}

export function resolveCronTaskPrompt(row: GatewayCronJobRow | undefined, meta?: CronJobMeta): string {
  return clipCronTaskPrompt(row?.description ?? '') || (meta?.taskPrompt ?? '');
}

export function isDesktopParkedCronExpr(expression = ''): boolean {
  return expression.trim() === DESKTOP_PARKED_CRON_EXPR;
}

/** Returns the job's real expression, which the meta holds while the job is parked. */
export function resolveDesktopCronExpr(row: GatewayCronJobRow, meta?: CronJobMeta): string {
  const own = row.cron_expr?.trim() ?? '';
  return (isDesktopParkedCronExpr(own) && meta?.cronExpr) || own;
}

/** Parks a job: the desktop fires it instead of the gateway. Returns the same row and meta if nothing changed. */
export function claimDesktopCronJob(row: GatewayCronJobRow, known?: CronJobMeta) {
  if (!isUserCronJob(row)) return { row, meta: known ?? NEW_JOB_META, changed: false };
  const meta = reconcileCronMetaFromGateway(row, known);
  const patch = {
    ...(textOf(row.cron_expr) && !isDesktopParkedCronExpr(row.cron_expr) && { cron_expr: DESKTOP_PARKED_CRON_EXPR }),
    ...(textOf(row.targets) && { targets: '' }),
  };
  const isParked = Object.keys(patch).length === 0;
  return { row: isParked ? row : { ...row, ...patch }, meta, changed: !isParked || meta !== known };
}

/** Returns the patch that hands a parked job back to the gateway, or gives its expression five fields. */
export function desktopCronUnparkPatch(row: GatewayCronJobRow, meta?: CronJobMeta): CronJobPatch | undefined {
  const stored = resolveDesktopCronExpr(row, meta);
  const expression = toGatewayFiveFieldCron(stored);
  if (!isUserCronJob(row) || !expression || isDesktopParkedCronExpr(expression)) return undefined;
  if (expression === row.cron_expr) return undefined;
  const needsTarget = isDesktopParkedCronExpr(row.cron_expr) && row.targets?.trim() !== CRON_TARGET_WEB;
  // Without its year, a date would return every year.
  const isOnce = readCron(stored).kind === 'once';
  return {
    cron_expr: expression,
    ...(isOnce && { delete_after_run: true }),
    ...(needsTarget && { targets: CRON_TARGET_WEB }),
  };
}

/** Copies the row's current values into the meta. Returns the same object if nothing changed. */
export function reconcileCronMetaFromGateway(row: GatewayCronJobRow, meta?: CronJobMeta): CronJobMeta {
  const known = meta ?? initialMeta(row);
  const next = compactMeta({
    ...known,
    cronExpr: (!isDesktopParkedCronExpr(row.cron_expr) && textOf(row.cron_expr)) || known.cronExpr,
    taskName: clipCronTaskName(row.name ?? '') || known.taskName,
    taskPrompt: clipCronTaskPrompt(row.description ?? '') || known.taskPrompt,
  });
  const copied = ['cronExpr', 'taskName', 'taskPrompt'] as const;
  return meta && copied.every((field) => next[field] === meta[field]) ? meta : next;
}

/** Returns the patch that unparks the job and delivers its runs to the conversation in `meta`. */
export function gatewayRowCorrections(row: GatewayCronJobRow, meta: CronJobMeta): CronJobPatch {
  const conversation = meta.sidebarSessionId;
  return {
    ...desktopCronUnparkPatch(row, meta),
    // A job that the agent created may deliver to a conversation that isn't linked here yet.
    ...(conversation && row.delivery_session_id !== conversation && { delivery_session_id: conversation }),
  };
}

/** Changes whenever one of the user's tasks changes. */
export function cronJobListFingerprint(rows: readonly GatewayCronJobRow[]): string {
  return rows
    .filter(isUserCronJob)
    .map((row) => {
      const texts = [row.id, row.updated_at, row.name, row.description, row.cron_expr];
      return [...texts.map((value) => value ?? ''), row.enabled !== false, row.expired === true].join('\t');
    })
    .sort()
    .join('\n');
}

export function secondsToMs(seconds: unknown): number | undefined {
  return typeof seconds === 'number' && Number.isFinite(seconds) ? Math.round(seconds * 1000) : undefined;
}
