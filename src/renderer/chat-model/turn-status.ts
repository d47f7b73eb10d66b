/*
 * Works out what is said about a turn's progress, its duration and its errors. `resolveTurnRun`
 * reduces a live run, a persisted outcome or the history to one small state, and `turnRunHeadline`
 * combines that state with the tools and times into a short text. Separately, the two aggregate
 * functions collect trace texts from the messages and condense them through `summary`. Nothing is
 * stored between calls: results follow from the arguments and, where no `now` is passed, the
 * clock.
 */
import type { ChatBlock, ChatMessage } from '#shared/chat/chat';
import { friendlyErrorByCode, friendlyModelError, friendlyModelWarning } from '#shared/chat/model-errors';
import { isRiskRemindText } from '#shared/chat/risk';
import { turnIdsOf } from '#shared/chat/turn-identity';
import { formatDay, twoDigits } from '#shared/lib/format-time';
import { answerText, isErrorTraceBlock, isNonBlank, isWarningTraceBlock, WARNING_SIGN } from './messages.ts';
import { hasPendingHitlConfirmation, isRunActive, type ChatRun, type ChatRunTool, type TurnStatus } from './run.ts';
import type { ChatRunOutcome } from './turn-outcomes.ts';
import type { ChatTurn } from './turns.ts';

export interface TurnRunState {
  status: TurnStatus;
  startedAt: number;
  endedAt?: number;
  error?: string;
}

/** A device that falls silent for longer may have lost its connection, so its turn is no longer said to be running. */
const ELSEWHERE_SILENCE_MS = 5 * 60_000;

/** Whether another device is working on the turn. This window has no run for it. */
export function isRunningElsewhere({ user }: Pick<ChatTurn, 'user'>, now = Date.now()): boolean {
  // Without a stamp the gap becomes Infinity and the result is false. At exactly five minutes it
  // is false too.
  return now - (user?.runningElsewhereAt ?? -Infinity) < ELSEWHERE_SILENCE_MS;
}

/** Derives a turn's state from its active run, or else from the persisted outcome and history. */
export function resolveTurnRun(
  turn: ChatTurn,
  liveRun: ChatRun | undefined,
  persisted: ChatRunOutcome | undefined,
): TurnRunState | undefined {
  // An active run comes first, so a row persisted for the same turn cannot hide work in progress.
  if (isRunActive(liveRun)) return runState(liveRun);
  const hasFailed =
    turn.responses.at(-1)?.outcome === 'error' || (hasOutcome(turn, 'error') && !turn.responses.some(isRealAnswer));
  const source = persisted ?? liveRun;
  if (source) {
    const state = runState(source);
    // A recorded completion does not outweigh a failure in history, whereas a recorded `aborted`
    // or `error` is kept as it is.
    return state.status === 'completed' && hasFailed ? { ...state, status: 'error' } : state;
  }
  const isAborted = hasOutcome(turn, 'aborted');
  if (!hasFailed && !isAborted && turn.user?.stopRequest) return { status: 'stopping', startedAt: turn.user.createdAt };
  const isElsewhere = turn.user?.runningElsewhereAt !== undefined;
  const isOpen = isElsewhere || hasOutcome(turn, 'open');
  // Without a user `syncId` stays undefined, so testing it below also guarantees that `turn.user`
  // exists where `!` is used.
  const { runId, syncId } = turn.user ? turnIdsOf(turn.user) : {};
  // A `runningElsewhereAt` stamp qualifies even if it is 0, but an open answer alone does so only
  // when there is no `runId`. An open turn that does not qualify ends up as aborted below.
  if (!hasFailed && !isAborted && isOpen && syncId !== undefined && (isElsewhere || runId === undefined)) {
    return { status: isRunningElsewhere(turn) ? 'running' : 'silent', startedAt: turn.user!.createdAt };
  }
  // An unfinished answer of this computer without a live run was cut off.
  if (!hasFailed && !isAborted && !isOpen) return undefined;
  return {
    status: hasFailed ? 'error' : 'aborted',
    startedAt: turn.user?.createdAt ?? turn.responses[0]?.createdAt ?? 0,
    endedAt: turnEndMs(turn),
  };
}

function runState({ status, startedAt, endedAt, error }: ChatRun | ChatRunOutcome): TurnRunState {
  return { status, startedAt, endedAt, error };
}

function hasOutcome({ responses }: ChatTurn, outcome: ChatMessage['outcome']): boolean {
  return responses.some((response) => response.outcome === outcome);
}

/**
 * An `open` message with text counts as an answer, while a failed or stopped one does not,
 * whatever it contains.
 */
function isRealAnswer(message: ChatMessage): boolean {
  return (!message.outcome || message.outcome === 'open') && isNonBlank(answerText(message));
}

export interface TurnHeadline {
  text: string;
  failed: boolean;
}

export function turnRunHeadline(
  run: ChatRun | undefined,
  tools: readonly ChatRunTool[],
  turn: ChatTurn,
  persisted?: ChatRunOutcome,
  now = Date.now(),
  teamBusyWorking = false,
): TurnHeadline {
  const state = resolveTurnRun(turn, run, persisted);
  if (!state) return { text: withDuration('已完成', turnDurationMs(turn, tools)), failed: false };

  const isToolRunning = tools.some((tool) => tool.status === 'running');
  const isFailedOrAborted = state.status === 'error' || state.status === 'aborted';
  // A failed or stopped turn keeps its final duration even if a tool is still marked as running;
  // otherwise its clock would go on.
  const isInProgress = !isFailedOrAborted && (isRunActive(run) || isToolRunning || state.status === 'running');
  // `||` also replaces 0, so an unknown creation time becomes Infinity and `Math.min` falls back
  // to the state's start.
  const startedAt = Math.min(state.startedAt, turn.user?.createdAt || Infinity);
  // Without an `endedAt`, the last message or tool update ends the turn, and `now` is the last
  // resort.
  const endedAt = isInProgress ? now : (state.endedAt ?? turnEndMs(turn, tools) ?? now);
  const elapsed = Math.max(0, endedAt - startedAt);
  const headline = (text: string) => ({ text: `${text} ${formatTurnDuration(elapsed)}`, failed: false });
  const waitsForChoice = hasPendingHitlConfirmation(run);

  switch (state.status) {
    case 'submitting':
      return headline(run?.statusText ?? '正在提交');
    case 'stopping':
      return headline('正在停止');
    case 'aborted':
      return headline('已停止');
    case 'error':
      // Tested before the failure text, so that a rejected turn is not flagged as `failed`.
      if (isRejected(turn, run, persisted)) return headline('已拦截');
      return { ...headline('失败'), failed: true };
    case 'silent':
      return { text: '没有收到新的进展', failed: false };
    case 'completed':
      // A tool can outlast its completed run, and the turn must not read as finished then.
      if (isToolRunning) return { text: withDuration('正在调用工具', elapsed), failed: false };
      if (waitsForChoice) return headline(run?.statusText ?? '等待你的选择');
      return { text: withDuration('已完成', elapsed), failed: false };
    case 'running':
    case 'waiting':
      // The order decides: a run with output and a busy tool reads as calling a tool, a pending
      // choice hides both, and the run's own `statusText` hides everything else.
      if (run?.statusText) return headline(run.statusText);
      if (waitsForChoice) return headline('等待你的选择');
      if (isToolRunning) return headline('正在调用工具');
      // Without a run, as for a turn on another device, a stored response takes the place of
      // `output`.
      if (run?.output || (!run && turn.responses.length > 0)) return headline('正在生成');
      return headline(teamBusyWorking ? '成员协作中' : '正在思考');
  }
}

function isRejected(turn: ChatTurn, run: ChatRun | undefined, persisted: ChatRunOutcome | undefined): boolean {
  return !!(run?.riskRejected || persisted?.riskRejected) || turn.responses.some((response) => response.riskRejected);
}

function withDuration(text: string, milliseconds: number | undefined): string {
  // Zero and undefined both leave the text alone, unlike `headline`, which would print `0 秒`.
  return milliseconds ? `${text} ${formatTurnDuration(milliseconds)}` : text;
}

/** The time of the turn's last activity. */
function turnEndMs(turn: ChatTurn, tools: readonly ChatRunTool[] = []): number | undefined {
  const times = [...turn.responses.map((response) => response.createdAt), ...tools.map((tool) => tool.updatedAt)];
  // `Math.max()` without arguments returns -Infinity, so an empty list has to be caught first.
  return times.length > 0 ? Math.max(...times) : undefined;
}

function turnDurationMs(turn: ChatTurn, tools: readonly ChatRunTool[]): number | undefined {
  const endedAt = turnEndMs(turn, tools);
  return turn.user && endedAt !== undefined ? Math.max(0, endedAt - turn.user.createdAt) : undefined;
}

export function formatTurnDuration(milliseconds: number): string {
  // A positive duration shows at least one second: 400 ms gives 1, and 59,999 ms gives 59.
  const seconds = milliseconds > 0 ? Math.max(1, Math.floor(milliseconds / 1000)) : 0;
  if (seconds < 60) return `${seconds} 秒`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes} 分 ${twoDigits(seconds % 60)} 秒`;
  // Seconds are dropped here: 3,720,000 ms are 62 minutes, shown as `1 小时 02 分`.
  return `${Math.floor(minutes / 60)} 小时 ${twoDigits(minutes % 60)} 分`;
}

/** Formats a timestamp as the day and the time. */
export function formatMessageStamp(time: number, now = Date.now()): string {
  const date = new Date(time);
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(':');
  return `${formatDay(time, now)} ${clock}`;
}

export interface TurnTraceSummary {
  count: number;
  /** The raw text that `friendly` describes. */
  latest: string;
  friendly: string;
  rawDetails: string;
  riskRejected?: true;
}

/** Summarizes the errors that the agent recovered from. */
export function aggregateTurnWarnings(turn: ChatTurn, run?: ChatRun): TurnTraceSummary | undefined {
  // The run's warnings replace those in history instead of being added, so a warning present in
  // both is not counted twice.
  if (run?.warnings?.length) return summary(run.warnings, friendlyModelWarning);
  const texts = turn.responses
    .filter(({ outcome }) => outcome !== 'error')
    .flatMap((response) => traceTexts(response, isWarningTraceBlock));
  return summary(texts, friendlyModelWarning);
}

/** Summarizes the error that ended the turn. */
export function aggregateTurnErrorTrace(turn: ChatTurn): TurnTraceSummary | undefined {
  const traces = turn.responses.flatMap((response) =>
    traceTexts(response, isErrorTraceBlock).map((text) => {
      // A message marked as rejected keeps its text whole. Otherwise the text itself decides, and
      // just a recognized reminder loses its warning sign.
      if (response.riskRejected) return { text, isReminder: true };
      const isReminder = isRiskRemindText(text);
      return { text: isReminder ? withoutWarningSign(text) : text, isReminder };
    }),
  );
  const texts = traces.map(({ text }) => text);
  const isRejected = traces.some(({ isReminder }) => isReminder);
  // A content-safety notice is already user-facing text.
  const found = summary(texts, isRejected ? (text) => text : friendlyModelError);
  return found && isRejected ? { ...found, riskRejected: true } : found;
}

function withoutWarningSign(text: string): string {
  return text.startsWith(WARNING_SIGN) ? text.slice(WARNING_SIGN.length).trimStart() : text;
}

/**
 * Returns the text of the trace blocks. Other text of a failed message is its unfinished answer, which the timeline
 * shows, unless it has an error's code: other devices may store only that.
 */
function traceTexts({ blocks, outcome }: ChatMessage, isTrace: (block: ChatBlock) => boolean): string[] {
  // Plain text is examined for an error code only if a failed message has no trace block.
  // `[181001] model call failed` is then kept, but `我先检查网络连接` is not.
  const isOnlyAnswer = outcome === 'error' && !blocks.some(isTrace);
  return blocks.flatMap((block) => {
    if (block.type !== 'text' || !isNonBlank(block.text)) return [];
    return isTrace(block) || (isOnlyAnswer && friendlyErrorByCode(block.text)) ? [block.text.trim()] : [];
  });
}

function summary(texts: string[], describe: (text: string) => string): TurnTraceSummary | undefined {
  // Only the last text is described: two warnings give a count of 2, a `friendly` text for the
  // second, and both in `rawDetails`. No texts give undefined, not an empty summary.
  const last = texts.at(-1);
  return last === undefined
    ? undefined
    : { count: texts.length, latest: last, friendly: describe(last), rawDetails: texts.join('\n\n') };
}
