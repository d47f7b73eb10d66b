/*
 * Recognises tool calls that create, change, switch or delete scheduled tasks, and extracts the
 * task's id, name and cron expression. A scan classifies each call by its tool name and arguments,
 * then compares its key with two sets that the caller keeps between scans. A call that has just
 * finished also gets its item and error code, taken from the input and the output.
 */
import { extractErrorCode } from '#shared/chat/model-errors';
import { type Fields, fieldsOf, isFields, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { normalizeToolName } from '../chat-model/turn-tools.ts';
import type { Runs } from './exe-time.ts';

export type CronOp = 'create' | 'update' | 'enable' | 'disable' | 'delete';

/** A field that was not found is empty. */
export interface CronOpItem {
  taskId: string;
  taskName: string;
  cron: string;
}

interface StartedCronOp {
  key: string;
  conversationId: string;
  op: CronOp;
  startedAt: number;
}

export interface FinishedCronOp extends StartedCronOp {
  item: CronOpItem;
  failed: boolean;
  resultCode: string;
}

/** Lists the agent's changes to scheduled tasks that have started or finished since the last scan. Updates `state`. */
export function scanCronOps(runs: Runs, state: Record<'started' | 'finished', Set<string>>, { now }: { now: number }) {
  const started: StartedCronOp[] = [];
  const finished: FinishedCronOp[] = [];
  const present = new Set<string>();
  for (const { conversationId, runId = '', tools } of Object.values(runs).filter((run) => run !== undefined)) {
    for (const tool of tools) {
      // A call without an id can't be followed from one scan to the next, so it is skipped.
      const op = tool.id ? resolveCronOp(tool.name, tool.input) : undefined;
      if (!op) continue;
      const key = `${conversationId}:${runId}:${tool.id}`;
      const call = { key, conversationId, op, startedAt: tool.startedAt || now };
      present.add(key);
      // A call first seen when it is already over lands in both lists during the same scan.
      if (!state.started.has(key)) started.push(call);
      state.started.add(key);
      if (tool.status === 'running' || state.finished.has(key)) continue;
      state.finished.add(key);
      const failed = tool.status === 'failed' || tool.isError === true;
      const resultCode = failed ? String(extractErrorCode(tool.output ?? '') ?? '') : '';
      finished.push({ ...call, item: readCronOpItem(tool.name, tool.input, tool.output), failed, resultCode });
    }
  }
  // Keys whose call is no longer in the runs are forgotten, which keeps the sets from growing
  // without end.
  for (const keys of [state.started, state.finished]) {
    for (const key of keys) if (!present.has(key)) keys.delete(key);
  }
  return { started, finished };
}

function normalizeToolInput(input: unknown): unknown {
  // Arguments may come as JSON text. A string that doesn't start with a brace or bracket, such as
  // "add", is passed on as it is and yields no operation.
  return typeof input === 'string' && /^\s*[{[]/.test(input) ? parseJson(input) : input;
}

export function resolveCronOp(toolName: string, input: unknown): CronOp | undefined {
  const name = normalizeToolName(toolName);
  if (name !== 'cron' && !name.startsWith('cron_')) return undefined;
  const args = fieldsOf(normalizeToolInput(input));
  if (name === 'cron') {
    const action = textOf(args.action)?.toLowerCase();
    // The changes are read from the patch if that is an object, or else from the job.
    if (action === 'update') return updateOp(isFields(args.patch) ? args.patch : args.job);
    return action === 'add' ? 'create' : action === 'remove' ? 'delete' : undefined;
  }
  if (/_(?:add|create)_job$/.test(name)) return 'create';
  if (/_(?:update|edit|modify)_job$/.test(name)) return updateOp(args.patch);
  // A toggle without a value counts as "enable"; both the boolean false and the text "false" mean
  // "disable".
  if (name.endsWith('_toggle_job')) return args.enabled === false || args.enabled === 'false' ? 'disable' : 'enable';
  if (name.endsWith('_enable_job')) return 'enable';
  if (name.endsWith('_disable_job')) return 'disable';
  return /_(?:delete|remove)_job$/.test(name) ? 'delete' : undefined;
}

function updateOp(patch: unknown): CronOp {
  const { enabled, ...others } = fieldsOf(patch);
  // Changing the switch alone is an "enable" or "disable". So { enabled: false } gives "disable",
  // but { enabled: false, schedule: {} } gives "update", as does a value that isn't a boolean.
  if (typeof enabled !== 'boolean' || Object.keys(others).length > 0) return 'update';
  return enabled ? 'enable' : 'disable';
}

/** Reads the task from the call's arguments, and what they lack from its output. */
export function readCronOpItem(toolName: string, input: unknown, output: unknown): CronOpItem {
  const fallback = readCronOpOutputItem(output);
  const args = fieldsOf(normalizeToolInput(input));
  const sources = [args, fieldsOf(args.job), fieldsOf(args.patch)];
  const schedules = sources.map(({ schedule }) => fieldsOf(schedule));
  // For the plain "cron" tool, "expr" and "cron" may also stand directly in the arguments, job or
  // patch. For the other tools they count only inside a schedule.
  const expressions = normalizeToolName(toolName) === 'cron' ? [...schedules, ...sources] : schedules;
  return {
    taskId: pickString(sources, ['job_id', 'jobId', 'jobid', 'task_id', 'taskId', 'id']) || fallback.taskId,
    taskName: pickString(sources, ['task_name', 'taskName', 'name']) || fallback.taskName,
    cron: pickString(sources, ['cron_expr', 'cronExpr']) || pickString(expressions, ['expr', 'cron']) || fallback.cron,
  };
}

function pickString(records: Fields[], keys: string[]): string {
  // The records take precedence over the keys: all keys are tried on the arguments before the job,
  // and on the job before the patch.
  const values = records.flatMap((record) => keys.map((key) => record[key]));
  // Numbers become text before the search for the first non-empty value, so an id of 7 gives "7",
  // and 0 would not be taken for a missing value.
  return values.map((value) => textOf(Number.isFinite(value) ? String(value) : value)).find(Boolean) ?? '';
}

/** The output may be truncated JSON or a Python literal, so it is searched instead of parsed. */
function readCronOpOutputItem(output: unknown): CronOpItem {
  const text = typeof output === 'string' ? output : (JSON.stringify(output) ?? '');
  // Accepts either kind of quote around key and value, and skips escaped quotes inside the value.
  // A value that is cut off before its closing quote, or isn't quoted, is not found.
  const read = (key: string) =>
    new RegExp(`["']${key}["']\\s*:\\s*(["'])((?:\\\\.|(?!\\1)[^\\\\])*)\\1`).exec(text)?.[2];
  const field = (...keys: string[]) => {
    const raw = keys.map(read).find(textOf) ?? '';
    // Parsing the value as a JSON string resolves its escapes. If that gives no text, the raw
    // value is used.
    return textOf(parseJson(`"${raw}"`)) ?? raw.trim();
  };
  return {
    taskId: field('id', 'job_id', 'jobId', 'task_id', 'taskId'),
    taskName: field('name', 'task_name', 'taskName'),
    cron: field('cron_expr', 'cronExpr', 'expr', 'cron'),
  };
}
