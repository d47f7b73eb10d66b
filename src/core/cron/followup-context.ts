import type { CronRun } from '#shared/cron/cron';
import { type RunState, formatRunClock, runStateOf, runStatusLabel } from '#shared/cron/run-texts';
import { cutText } from '#shared/lib/cut-text';
import { type CronJobMeta, clipCronTaskName } from './job-meta.ts';
import { type GatewayCronJobRow, resolveCronTaskPrompt } from './job-rows.ts';
import type { CronRunTranscript } from './run-records.ts';

const RECENT_RUNS = 5;
const RUN_TEXT_MAX_CHARS = 1000;
/** Holds the longest prompt together with at least one result. */
const CONTEXT_MAX_CHARS = 12_000;

const INTRODUCTION =
  '【定时任务上下文】当前对话是定时任务的承接会话。用户接下来的追问默认针对该任务的执行结果，请结合以下背景作答，不要反问用户「你说的是哪个任务」。';

export interface CronTaskBrief {
  name: string;
  prompt: string;
  cronExpr: string;
  enabled: boolean;
}

interface RunResult {
  startedAt: number;
  state: RunState;
  text: string;
}

export function cronFollowupTaskBrief(
  row: GatewayCronJobRow | undefined,
  meta: CronJobMeta | undefined,
): CronTaskBrief {
  return {
    name: clipCronTaskName(meta?.taskName || row?.name || '定时任务'),
    prompt: resolveCronTaskPrompt(row, meta),
    cronExpr: meta?.cronExpr?.trim() || (row?.cron_expr?.trim() ?? ''),
    enabled: row?.enabled !== false,
  };
}

/** Tells the agent which task a conversation continues. Returns an empty string if the task has no results. */
export function buildCronFollowupContext(
  { name, prompt, cronExpr, enabled }: CronTaskBrief,
  transcripts: readonly CronRunTranscript[],
  runs: readonly CronRun[],
): string {
  const lines = mergeTranscriptAndRuns(transcripts, runs)
    .slice(0, RECENT_RUNS)
    .map(
      ({ startedAt, state, text }) =>
        `  · [${formatRunClock(startedAt)} ${runStatusLabel(state)}] ${clipRunText(text)}`,
    );
  for (; lines.length > 0; lines.pop()) {
    const block = [
      INTRODUCTION,
      `- 任务名称：${name}`,
      `- 到点执行指令：${prompt || '（无描述）'}`,
      `- 调度规则：${cronExpr || '未知'}${enabled ? '' : '（当前已停用）'}`,
      `- 最近执行结果（新→旧，共取 ${lines.length} 条）：`,
      ...lines,
    ].join('\n');
    if (block.length <= CONTEXT_MAX_CHARS) return block;
  }
  return '';
}

/** Newest first. A transcript's answer wins over the run's summary. */
function mergeTranscriptAndRuns(transcripts: readonly CronRunTranscript[], runs: readonly CronRun[]): RunResult[] {
  const results = new Map<string, RunResult>();
  for (const { runId, startedAt, assistantText, failed } of transcripts) {
    const text = assistantText?.trim();
    if (text) results.set(runId.trim(), { startedAt, state: failed ? 'failed' : 'success', text });
  }
  for (const run of runs) {
    const [id, text] = [run.id.trim(), run.summary?.trim()];
    if (text && !results.has(id)) results.set(id, { startedAt: run.startedAt, state: runStateOf(run), text });
  }
  return [...results.values()].sort((a, b) => b.startedAt - a.startedAt);
}

function clipRunText(text: string): string {
  const line = text.replace(/\s+/g, ' ');
  return line.length > RUN_TEXT_MAX_CHARS ? `${cutText(line, RUN_TEXT_MAX_CHARS)}…` : line;
}
