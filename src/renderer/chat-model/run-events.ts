import type { ChatBlock, FileBlock, ReferenceItem } from '#shared/chat/chat';
import { isTerminalEvent, type ChatStreamEvent, type EventOf, type TerminalEvent } from '#shared/chat/events';
import { runKeyFromMessageId } from '#shared/chat/message-order';
import { RISK_REJECTED } from '#shared/chat/risk';
import { userMessageIdForRunId } from './message-ids.ts';
import { answerText, isNonBlank } from './messages.ts';
import { endedRun, isRunActive, newRun, type ChatRun, type ChatRunTool, type TerminalRunStatus } from './run.ts';
import { pushTimelineSegment } from './timeline.ts';

const UNKNOWN_TOOL = '未知工具';

/**
 * Folds one stream event into the run of its conversation. Answers the very run it was given when the event doesn't
 * concern it: a late event of another run, and "approval", "ask-user", "hitl-resolved", "message" and
 * "permission-profile", which are more than the run's. A terminal event never makes up a run.
 */
export function applyRunEvent(run: ChatRun | undefined, event: ChatStreamEvent, now = Date.now()): ChatRun | undefined {
  if (isTerminalEvent(event)) {
    const own = run && ownRun(run, event.runId);
    return own ? applyTerminalEvent(own, event, now) : run;
  }
  switch (event.type) {
    case 'approval':
    case 'ask-user':
    case 'hitl-resolved':
    case 'message':
    case 'permission-profile':
      return run;
    case 'stopping':
      return isRunActive(run) && ownRun(run, event.runId) ? { ...run, status: 'stopping' } : run;
  }
  // A scheduled task begins its work after a turn that has ended, and nobody has sent anything here.
  const isNext = event.type === 'lifecycle' && !isRunActive(run) && event.runId !== run?.runId;
  const own = run && !isNext ? ownRun(run, event.runId) : fallbackRun(event, now);
  if (!own) return run;
  // Files and sources may follow the end of a turn; anything else is a late echo.
  const mayFollowEnd = (event.type === 'file' || event.type === 'reference') && !own.riskRejected;
  if (!isRunActive(own) && !mayFollowEnd) return run;
  const current: ChatRun = { ...own, lastEventAt: now };
  if (current.status === 'submitting') current.status = 'running';
  if (event.type === 'file') return { ...current, files: upsertFileBlocks(current.files, [event.block]) };
  if (event.type === 'reference') return { ...current, references: upsertReferences(current.references, event.items) };

  current.hitlResuming = undefined;
  current.statusText = event.type === 'status' ? event.text : undefined;
  switch (event.type) {
    case 'delta':
      return addOutput(current, event);
    case 'thinking':
      return addThinking(current, event);
    case 'tool':
      return addTool(current, event, now);
    default:
      return current;
  }
}

/**
 * The run as the one that the event belongs to; nothing when it is another. A run that was made up for a pending
 * question only now learns whose it is.
 */
function ownRun(run: ChatRun, runId: string | undefined): ChatRun | undefined {
  if (runId === undefined || runId === run.runId) return run;
  const key = runKeyFromMessageId(run.userMessageId);
  if (key !== undefined && key !== runId) return undefined;
  const named: ChatRun = { ...run, runId, userMessageId: userMessageIdForRunId(runId) };
  return key === undefined ? { ...named, joinedMidway: true } : named;
}

/** The run for an event of a conversation that has none, as after a reload of the window. */
export function fallbackRun(event: ChatStreamEvent, now = Date.now()): ChatRun {
  const startedAt = eventTime(event) ?? now;
  return newRun({
    conversationId: event.conversationId,
    ...(event.runId && { runId: event.runId }),
    userMessageId: event.runId ? userMessageIdForRunId(event.runId) : `unknown-${startedAt}`,
    userText: '',
    status: 'running',
    startedAt,
    joinedMidway: true,
  });
}

function eventTime(event: ChatStreamEvent): number | undefined {
  if (event.type === 'lifecycle') return event.startedAt;
  return event.type === 'thinking' || event.type === 'tool' ? event.timestamp : undefined;
}

function addOutput(run: ChatRun, { text, replace, coalesce }: EventOf<'delta'>): ChatRun {
  if (!text && !replace) return run;
  const timeline = pushTimelineSegment(run.timeline, 'text', text, replace, coalesce);
  if (replace) return { ...run, output: text, timeline };
  // What is said after a tool call or a thought is a paragraph of its own.
  const startsParagraph =
    run.timeline?.at(-1)?.kind !== 'text' && run.output !== '' && !text.startsWith('\n') && !run.output.endsWith('\n');
  return { ...run, output: run.output + (startsParagraph ? '\n\n' : '') + text, timeline };
}

function addThinking(run: ChatRun, event: EventOf<'thinking'>): ChatRun {
  const { delta, coalesce } = event;
  const replace = event.replace || delta === undefined;
  const text = (event.replace ? (event.text ?? delta) : (delta ?? event.text)) ?? '';
  if (!text && !event.replace) return run;
  const timeline = pushTimelineSegment(run.timeline, 'thinking', text, replace, coalesce);
  return { ...run, thinking: replace ? text : run.thinking + text, timeline };
}

function addTool(run: ChatRun, event: EventOf<'tool'>, now: number): ChatRun {
  const toolId = event.toolCallId;
  const tools = upsertTool(run.tools, event, now);
  if (tools.length === run.tools.length) return { ...run, tools };
  return { ...run, tools, timeline: [...(run.timeline ?? []), { kind: 'tool', key: `tool-${toolId}`, toolId }] };
}

export function upsertTool(tools: readonly ChatRunTool[], event: EventOf<'tool'>, now = Date.now()): ChatRunTool[] {
  const index = tools.findIndex((tool) => tool.id === event.toolCallId);
  const known = tools[index];
  const isResult = event.phase === 'result';
  const hasRealName = event.toolName !== '' && event.toolName !== UNKNOWN_TOOL;
  const tool: ChatRunTool = {
    ...known,
    id: event.toolCallId,
    name: (hasRealName && event.toolName) || known?.name || UNKNOWN_TOOL,
    status: !isResult ? 'running' : event.isError ? 'failed' : 'completed',
    startedAt: known?.startedAt ?? event.timestamp ?? now,
    updatedAt: event.timestamp ?? now,
    displayName: event.displayName || known?.displayName,
    input: event.input ?? known?.input,
    output: event.output ?? known?.output,
    // A call that was interrupted for the user's permission is marked as failed until its real result comes.
    isError: isResult ? event.isError || undefined : (event.isError ?? known?.isError),
  };
  return known ? tools.with(index, tool) : [...tools, tool];
}

export function upsertReferences(
  existing: readonly ReferenceItem[] = [],
  items: readonly ReferenceItem[],
): ReferenceItem[] {
  const byUrl = new Map(existing.map((item) => [item.url.trim().toLowerCase(), item]));
  for (const item of items) {
    const key = item.url.trim().toLowerCase();
    if (!key) continue;
    const known = byUrl.get(key);
    byUrl.set(key, known ? { ...known, title: known.title || item.title, source: known.source || item.source } : item);
  }
  return [...byUrl.values()];
}

export function upsertFileBlocks(existing: readonly ChatBlock[], incoming: readonly ChatBlock[]): FileBlock[] {
  const files = existing.filter((block) => block.type === 'file');
  for (const file of incoming) {
    if (file.type !== 'file') continue;
    const key = fileKey(file);
    const index = key ? files.findIndex((known) => fileKey(known) === key) : -1;
    files[index < 0 ? files.length : index] = file;
  }
  return files;
}

function fileKey(file: FileBlock): string | undefined {
  return file.fileId ?? file.url ?? file.name;
}

function applyTerminalEvent(run: ChatRun, event: TerminalEvent, now: number): ChatRun {
  if (event.type === 'error' && event.errorCode === RISK_REJECTED) return withheldRun(run, event.error, now);
  const status: TerminalRunStatus = event.type === 'done' ? 'completed' : event.type;
  const message = event.type === 'done' ? event.message : undefined;
  const finalText = message ? answerText(message) : '';
  const error = event.type === 'error' ? event : undefined;
  const kept = keepTerminalRun(run, status, finalText, now, error?.error);
  if (kept) return kept;
  return endedRun(
    {
      ...withFinalText(run, finalText),
      files: message ? upsertFileBlocks(run.files, message.blocks) : run.files,
      lastEventAt: now,
      endedAt: now,
      error: error?.error,
      errorCode: error?.errorCode,
      errorMessage: error?.errorMessage,
    },
    status,
  );
}

/** Nothing of an answer that content safety rejected may stay readable, however far it had come. */
function withheldRun(run: ChatRun, reminder: string, now: number): ChatRun {
  const nothing = { thinking: '', output: '', tools: [], files: [], timeline: undefined, references: undefined };
  return endedRun({ ...run, ...nothing, riskRejected: true, error: reminder, endedAt: run.endedAt ?? now }, 'error');
}

/** The final text usually repeats what was streamed; only what never arrived is laid in. */
function withFinalText(run: ChatRun, text: string): ChatRun {
  if (!isNonBlank(text) || run.joinedMidway || wasTold(run.output, text)) return run;
  return { ...run, output: text, timeline: pushTimelineSegment(run.timeline, 'text', text, true) };
}

/** Between its paragraphs may stand what the application said itself, as that an action was refused. */
function wasTold(output: string, text: string): boolean {
  const letters = (value: string) => value.replace(/\s+/g, '');
  const told = letters(output);
  if (told.endsWith(letters(text))) return true;
  const paragraphs = text
    .trim()
    .split(/\n\s*\n/)
    .map(letters);
  return told.endsWith(paragraphs.at(-1)!) && paragraphs.every((paragraph) => told.includes(paragraph));
}

/** The run to keep when a terminal event meets a run that ended or is stopping; nothing when the event applies. */
export function keepTerminalRun(
  run: ChatRun,
  status: TerminalRunStatus,
  finalText: string,
  endedAt = Date.now(),
  error?: string,
): ChatRun | undefined {
  if (run.status === 'stopping') {
    return endedRun({ ...run, userStopped: true, endedAt, output: finalText || run.output }, 'aborted');
  }
  if (run.status !== 'aborted' && run.status !== 'error') return undefined;
  const bringsContent = isNonBlank(finalText) || isNonBlank(run.output) || run.files.length > 0;
  if (status === 'completed' && bringsContent && !run.userStopped) return undefined;
  return endedRun(
    {
      ...run,
      output: finalText.length > run.output.length ? finalText : run.output,
      endedAt: run.endedAt ?? endedAt,
      error: run.status === 'error' ? run.error || error : run.error,
    },
    run.status,
  );
}
