/*
 * Translates a signal from a mirrored frame into the events of a chat turn. One switch picks the
 * case by kind, and the signal's taskId becomes the runId of the turn. Nothing is remembered
 * between calls: the caller passes in the answer streamed so far, which is needed to measure a
 * delta and to settle the final text. A signal can give no event, one, or several in the order in
 * which they apply.
 */
import { redactSensitiveToolArgs } from '#core/frameworks';
import type { ChatBlock } from '#shared/chat/chat';
import type { TurnStreamEvent } from '#shared/chat/events';
import { mobileHitlToApproval, mobileHitlToAskUserPrompt } from './card-records.ts';
import type { MobileMirrorSignal, SignalOf } from './signals.ts';

/** The channel may close a turn with a filler of up to this many characters. */
const STUB_LENGTH = 2;

interface Turn {
  conversationId: string;
  runId: string;
}

/** `accumulatedText` is the answer streamed so far. */
export function mobileMirrorToChatStreamEvents(
  signal: MobileMirrorSignal,
  conversationId: string,
  accumulatedText = '',
): TurnStreamEvent[] {
  const turn = { conversationId, runId: signal.taskId };
  switch (signal.kind) {
    case 'user':
      return userEvents(signal, turn);
    case 'assistant-stopping':
      return [{ type: 'stopping', ...turn }];
    case 'assistant-delta': {
      const { text, replace } = signal;
      // A replacing text starts the count afresh: with 10 characters streamed, a text of 4 gives 4
      // if it replaces and 14 if it adds.
      const answerLength = (replace ? 0 : accumulatedText.length) + text.length;
      return [{ type: 'delta', ...turn, text, replace, coalesce: true, answerLength }];
    }
    case 'assistant-thinking': {
      const { text, replace } = signal;
      return [{ type: 'thinking', ...turn, ...(replace ? { text } : { delta: text }), replace, coalesce: true }];
    }
    case 'assistant-tool':
      return [toolEvent(signal, turn)];
    case 'assistant-status':
      return [{ type: 'status', ...turn, text: signal.text }];
    case 'hitl-ask':
      return [{ type: 'ask-user', ...turn, prompt: mobileHitlToAskUserPrompt(signal, conversationId) }];
    case 'hitl-approval':
      return [{ type: 'approval', ...turn, approval: mobileHitlToApproval(signal, conversationId) }];
    case 'hitl-resolved':
      // The answer to a card adds no event to the stream, so whoever needs it must read the signal
      // itself.
      return [];
    case 'assistant-done':
      return endEvents(signal, turn, accumulatedText);
  }
}

function userEvents(signal: SignalOf<'user'>, turn: Turn): TurnStreamEvent[] {
  const { text, files = [], permissionProfile, syncInteractionId } = signal;
  const { conversationId, runId } = turn;
  const blocks: ChatBlock[] = files.map((file) => ({ type: 'file', ...file }));
  // The text goes before the files. Blank text adds no block, and with no files either, the turn
  // isn't announced as started.
  if (text.trim()) blocks.unshift({ type: 'text', text });
  if (blocks.length === 0) return [];
  const now = Date.now();
  // The id is derived from the run, so reading the same prompt twice gives the same message id.
  const message = { id: `${runId}:user`, conversationId, role: 'user' as const, blocks, createdAt: now };
  return [
    ...(permissionProfile ? [{ type: 'permission-profile' as const, conversationId, permissionProfile }] : []),
    { type: 'message', conversationId, message: { ...message, ...(syncInteractionId && { syncInteractionId }) } },
    { type: 'lifecycle', ...turn, phase: 'started', startedAt: now },
  ];
}

function toolEvent(signal: SignalOf<'assistant-tool'>, turn: Turn): TurnStreamEvent {
  // These three are taken out so that the rest can be spread into the event, where `turn` already
  // names the conversation and the run.
  const { kind: _kind, convId: _convId, taskId: _taskId, input, output, ...call } = signal;
  // Masked like the tool calls of a turn that was started on this computer.
  const shown = redactSensitiveToolArgs(output);
  return {
    type: 'tool',
    ...turn,
    ...call,
    ...(input !== undefined && { input: redactSensitiveToolArgs(input) }),
    ...(shown !== undefined && { output: typeof shown === 'string' ? shown : JSON.stringify(shown) }),
  };
}

/**
 * Settles the final answer. An added piece that begins with the whole streamed answer replaces it,
 * so '前半' followed by '前半后半' doesn't repeat its beginning.
 */
function resolveMirrorDoneReplaceText(streamed: string, { text = '', append }: SignalOf<'assistant-done'>): string {
  const repeatsAnswer = text.startsWith(streamed);
  if (append) return repeatsAnswer ? text : streamed + text;
  // A text shorter than the streamed answer never replaces it: after five streamed characters,
  // 'ok' fails on both length checks and a text of four on the second.
  const { length } = text.trim();
  // Without a streamed answer, even a very short text is the answer and not a filler.
  return (length > STUB_LENGTH || !streamed) && length > 0 && length >= streamed.length ? text : streamed;
}

function endEvents(signal: SignalOf<'assistant-done'>, turn: Turn, streamed: string): TurnStreamEvent[] {
  // An error outranks a cancel, and either one ends the turn before a final text is settled.
  if (signal.error) return [{ type: 'error', ...turn, error: signal.error }];
  if (signal.cancelled) return [{ type: 'aborted', ...turn }];
  const text = resolveMirrorDoneReplaceText(streamed, signal);
  if (!text) return [{ type: 'done', ...turn }];
  const { conversationId, runId } = turn;
  const blocks: ChatBlock[] = [{ type: 'text', text }];
  const done: TurnStreamEvent = {
    type: 'done',
    ...turn,
    message: { id: `${runId}:assistant`, conversationId, role: 'assistant', blocks, createdAt: Date.now() },
  };
  // When the final text differs from the streamed one, a replacing delta goes first, so that the
  // stream agrees with the message in `done`.
  return text === streamed ? [done] : [{ type: 'delta', ...turn, text, replace: true }, done];
}
