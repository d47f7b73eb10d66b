/*
 * Watches the chat runs for calls that change scheduled tasks, and reports each finished call with
 * the task it affected. When a call is first seen, the task list of its scope is read and kept
 * under the call's key. When the call finishes, the list is read again, and the two lists and the
 * call's own arguments decide which task was meant.
 */
import { type CronScope, type CronTask, TASK_CLOCK_SLACK_MS } from '#shared/cron/cron';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { withTimeout } from '#shared/lib/async';
import { type CronOp, type CronOpItem, type FinishedCronOp, scanCronOps } from './cron-ops.ts';
import type { Runs } from './exe-time.ts';

const LIST_BUDGET_MS = 3000;

export interface CronOpReport {
  op: CronOp;
  scope: CronScope;
  item: CronOpItem;
  dialogPageId: string;
  resultCode: string;
}

interface CronOpReporterDeps {
  list(scope: CronScope): Promise<CronTask[]>;
  reportCronOp(report: CronOpReport): void;
}

/** Reports the agent's changes to scheduled tasks. A call names its task loosely, so the lists around it are compared. */
export function createCronOpReporter({ list, reportCronOp }: CronOpReporterDeps) {
  const scan = { started: new Set<string>(), finished: new Set<string>() };
  const beforeLists = new Map<string, CronTask[]>();
  const lastLists = new Map<CronScope, CronTask[]>();

  /** Never rejects: after a failure or beyond the budget, it returns the last known list. */
  async function readCronList(scope: CronScope, budgetMs?: number): Promise<CronTask[]> {
    const read = list(scope).then(
      (tasks) => void lastLists.set(scope, tasks),
      () => undefined,
    );
    // The result is taken from lastLists, which the read fills, so success, failure and timeout
    // end in the same way. A slow read isn't cancelled and can still refresh lastLists for later
    // calls.
    await (budgetMs ? withTimeout(read, budgetMs, () => undefined) : read);
    return lastLists.get(scope) ?? [];
  }

  async function reportOne(call: FinishedCronOp, scope: CronScope): Promise<void> {
    // The earlier list is missing if its read is still under way or the call was first seen
    // already finished. For a create, the creation time is then what tells new tasks from old
    // ones.
    const before = beforeLists.get(call.key) ?? [];
    beforeLists.delete(call.key);
    const item = resolveItem(call, before, await readCronList(scope, LIST_BUDGET_MS));
    reportCronOp({ op: call.op, scope, item, dialogPageId: call.conversationId, resultCode: call.resultCode });
  }

  return function reportCronOpsFromRuns(runs: Runs, scopeOf: (conversationId: string) => CronScope): void {
    const { started, finished } = scanCronOps(runs, scan, { now: Date.now() });
    for (const { key, conversationId } of started) {
      void readCronList(scopeOf(conversationId)).then((tasks) => beforeLists.set(key, tasks));
    }
    for (const call of finished) void reportOne(call, scopeOf(call.conversationId));
    // An earlier list can arrive after its call was reported, so lists are also removed once
    // scanCronOps has forgotten the call.
    for (const key of beforeLists.keys()) if (!scan.started.has(key)) beforeLists.delete(key);
  };
}

function resolveItem(call: FinishedCronOp, before: CronTask[], after: CronTask[]): CronOpItem {
  const task = findTask(call, before, after);
  if (!task) return call.item;
  // A task with another kind of schedule has no expression, so the call's own value is kept, even
  // if empty.
  const cron = task.schedule.kind === 'cron' ? task.schedule.expr : call.item.cron;
  return { taskId: task.id, taskName: stripCronScheduleNameSuffix(task.name), cron };
}

function findTask({ op, item, failed, startedAt }: FinishedCronOp, before: CronTask[], after: CronTask[]) {
  // The later list comes first so that an updated task shows its new name; the earlier one still
  // holds a deleted task. A delete without an id is not matched by name.
  if (item.taskId || op === 'delete') return [...after, ...before].find(({ id }) => id === item.taskId);
  if (op === 'create') return failed ? undefined : findCreatedTask(after, before, startedAt, item.taskName);
  return after.find((task) => hasName(task, item.taskName));
}

function findCreatedTask(after: CronTask[], before: CronTask[], startedAt: number, name: string) {
  const known = new Set(before.map(({ id }) => id));
  const created = after
    .filter(({ id, createdAt }) => !known.has(id) && createdAt >= startedAt - TASK_CLOCK_SLACK_MS)
    .sort((a, b) => b.createdAt - a.createdAt);
  // A new task with the requested name is preferred. Failing that, the newest one is taken, as the
  // list is sorted by descending creation time.
  return created.find((task) => hasName(task, name) || task.id === name) ?? created[0];
}

function hasName(task: CronTask, name: string): boolean {
  return name !== '' && stripCronScheduleNameSuffix(task.name) === stripCronScheduleNameSuffix(name);
}
