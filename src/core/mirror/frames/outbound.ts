/*
 * Turns a frame from the agent into signals for the desktop. Its result is either an artifact with
 * pieces of the answer or a status; another kind, or a frame without a session or task id, gives
 * no signals. Both paths look for a card first, because a card keeps the turn open and holds back
 * the closing signal. Tool calls are reported with or without a card. No state is kept between
 * frames, so each piece of text says whether it replaces or extends what came before.
 */
import { TODO_TOOL } from '#shared/chat/todo-list';
import { type Fields, fieldsOf, firstText, isFields, itemsOf, textOf } from '#shared/lib/fields';
import { textFromParts } from '#shared/mirror/frames';
import {
  hitlSignalFromInvokePayload,
  invokePayloadFromCommands,
  invokePayloadFromParts,
  invokeRspPayloadFromCommands,
} from './cards.ts';
import { resultOfAgentResponse } from './parse-frame.ts';
import { firstId } from './parts.ts';
import type { CardSignal, MobileMirrorSignal, MobileTurn, SignalOf } from './signals.ts';

const END_STATES = ['completed', 'canceled'];
const FAILED_NOTICE = '任务没有完成，请先确认结果，再决定是否重新发送。';

/** Returns what a frame from the agent to the phone means for the desktop, in order. */
export function extractOutboundAgentMirror(frame: Fields, result = resultOfAgentResponse(frame)): MobileMirrorSignal[] {
  const [convId, taskId] = [textOf(frame.sessionId), textOf(frame.taskId)];
  if (!convId || !taskId) return [];
  if (result.kind === 'artifact-update') return artifactSignals(result, { convId, taskId });
  return result.kind === 'status-update' ? statusSignals(result, { convId, taskId }) : [];
}

function cardOf(parts: Fields[], turn: MobileTurn): CardSignal | undefined {
  const payload = invokePayloadFromParts(parts);
  return payload && hitlSignalFromInvokePayload(payload, turn);
}

function artifactSignals(result: Fields, turn: MobileTurn): MobileMirrorSignal[] {
  const parts = itemsOf(fieldsOf(result.artifact).parts);
  // Only a literal true appends; a missing flag means that the text replaces the answer.
  const replace = result.append !== true;
  const isFinal = result.final === true;
  const card = cardOf(parts, turn);
  const signals: MobileMirrorSignal[] = card ? [card] : [];
  let finalText = '';

  for (const part of parts) {
    // A part without a kind is text if it has a string as its text, and data otherwise.
    const kind = textOf(part.kind) ?? (typeof part.text === 'string' ? 'text' : 'data');
    if (kind === 'data') signals.push(...toolSignalsFromParts([part], turn));
    if (kind === 'reasoningText') {
      const text = firstText(part.reasoningText, part.text);
      if (text) signals.push({ kind: 'assistant-thinking', ...turn, text, replace });
    }
    // Beside a card, the text is left out of the signals.
    const text = kind === 'text' && !card && firstText(part.text);
    if (!text) continue;
    // A final frame sends no deltas but gathers its text for the closing signal. With append, the
    // parts 'a' and 'b' give 'ab'; without it, 'b' replaces 'a'.
    if (isFinal) finalText = replace ? text : finalText + text;
    else signals.push({ kind: 'assistant-delta', ...turn, text, replace });
  }
  if (isFinal && !card) {
    // An empty text spreads to nothing, so the closing signal has no text and the answer streamed
    // so far stands.
    const answer = finalText && { text: finalText, ...(!replace && { append: true as const }) };
    signals.push({ kind: 'assistant-done', ...turn, ...answer });
  }
  return signals;
}

function statusSignals(result: Fields, turn: MobileTurn): MobileMirrorSignal[] {
  const status = fieldsOf(result.status);
  const parts = itemsOf(fieldsOf(status.message).parts);
  const card = cardOf(parts, turn);
  const tools = toolSignalsFromParts(parts, turn);
  // This comes before the state is read, so even a final or completed status doesn't close a turn
  // that has a card.
  if (card) return [card, ...tools];

  const state = textOf(status.state) ?? '';
  const text = textFromParts(parts).trim();
  // Tested before `final`, because a failed task can be final too and would otherwise end without
  // its error.
  if (state === 'failed') return [...tools, { kind: 'assistant-done', ...turn, error: text || FAILED_NOTICE }];
  if (result.final === true || END_STATES.includes(state)) {
    // The status text isn't passed on here, so it can't be mistaken for the answer.
    return [...tools, { kind: 'assistant-done', ...turn, ...(state === 'canceled' && { cancelled: true as const }) }];
  }
  return text ? [...tools, { kind: 'assistant-status', ...turn, text }] : tools;
}

function toolSignalsFromParts(parts: Fields[], turn: MobileTurn): SignalOf<'assistant-tool'>[] {
  // Cards and answers to cards are filtered out before the numbering. If a status has a card and
  // then two calls without ids, the calls are numbered 1 and 2. An artifact passes its parts
  // singly, so its fallback ids end in 1.
  return parts
    .filter(({ kind }) => (textOf(kind)?.toLowerCase() ?? 'data') === 'data')
    .map(({ data }) => data)
    .filter(isFields)
    .filter(({ commands }) => !invokePayloadFromCommands(commands) && !invokeRspPayloadFromCommands(commands))
    .flatMap((data, index) => {
      const call = fieldsOf(data.toolCall ?? data.tool_call);
      return toolSignalFromToolCall(call, turn, `mobile-tool-${turn.taskId}-${index + 1}`) ?? [];
    });
}

function toolSignalFromToolCall(
  call: Fields,
  turn: MobileTurn,
  fallbackId: string,
): SignalOf<'assistant-tool'> | undefined {
  const toolName = textOf(call.name);
  if (!toolName || toolName === TODO_TOOL) return undefined;
  const status = textOf(call.status)?.toLowerCase();
  const isError = call.isError === true || status === 'failed';
  const displayName = firstId(call.displayName, call.display_name);
  // A call counts as finished once it has failed, says 'completed' or has a result, whatever its
  // status; until then it is a start.
  return {
    kind: 'assistant-tool',
    ...turn,
    toolCallId: firstId(call.id, call.tool_call_id) ?? fallbackId,
    phase: isError || status === 'completed' || call.result !== undefined ? 'result' : 'start',
    toolName,
    ...(call.arguments !== undefined && { input: call.arguments }),
    ...(call.result !== undefined && { output: call.result }),
    ...(isError && { isError }),
    ...(displayName && { displayName }),
  };
}
