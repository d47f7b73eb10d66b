import { shownElsewhere } from '#core/frameworks';
import type { ApprovalOption } from '#shared/chat/questions';
import { type Fields, fieldsOf, isFields, itemsOf, textOf, textsOf } from '#shared/lib/fields';
import { type ItemHeader, interruptIdFromQuestionId } from '#shared/mirror/ids';
import { CARD_HEADER } from '#shared/mirror/protocol';
import { ANSWER_HEADERS, firstId, hasHeader } from './parts.ts';
import type { CardSignal, MobileHitlQuestion, MobileTurn, SignalOf } from './signals.ts';

const QUESTION_SOURCES = ['ask_user_interrupt', 'confirm_interrupt'];
const MULTI_SELECT_KEYS = ['multi_select', 'multiSelect', 'multiple', 'allow_multiple', 'allowMultiple', 'multi'];

function parseHitlOptions(value: unknown): ApprovalOption[] {
  return itemsOf(value).flatMap((item) => {
    const label = firstId(item.label, item.value);
    const description = textOf(item.description);
    return label ? [{ label, ...(description && { description }) }] : [];
  });
}

function parseMobileHitlQuestions(value: unknown): MobileHitlQuestion[] {
  return itemsOf(value).flatMap((item) => {
    const question = textOf(item.question);
    const id = firstId(item.question_id, item.questionId);
    if (!question || !id) return [];
    const header = textOf(item.header);
    const toolCallId = firstId(item.tool_call_id, item.toolCallId);
    const toolName = firstId(item.tool_name, item.toolName);
    const toolArgs = 'tool_args' in item ? item.tool_args : item.toolArgs;
    return [
      {
        question_id: id,
        question,
        ...(header && { header }),
        multi_select: MULTI_SELECT_KEYS.some((key) => item[key] === true),
        options: parseHitlOptions(item.options),
        ...(toolCallId && { tool_call_id: toolCallId }),
        ...(toolName && { tool_name: toolName }),
        ...(toolArgs !== undefined && { tool_args: toolArgs }),
      },
    ];
  });
}

function payloadOfFirst(items: unknown, headers: ItemHeader[]): Fields | undefined {
  const payload = itemsOf(items).find((item) => headers.some((header) => hasHeader(item, header)))?.payload;
  return isFields(payload) ? payload : undefined;
}

export function invokePayloadFromCommands(items: unknown): Fields | undefined {
  return payloadOfFirst(items, [CARD_HEADER]);
}

export function invokeRspPayloadFromCommands(items: unknown): Fields | undefined {
  return payloadOfFirst(items, ANSWER_HEADERS);
}

export function invokePayloadFromParts(parts: Fields[]): Fields | undefined {
  return parts.map(({ data }) => invokePayloadFromCommands(fieldsOf(data).commands)).find(Boolean);
}

/** Returns the agent's frame with its cards as the phone may show them, like those that the desktop reports. */
export function withCardsShownElsewhere(frame: Fields): Fields {
  const isText = typeof frame.msgDetail === 'string';
  const detail: unknown = JSON.parse(isText ? String(frame.msgDetail) : JSON.stringify(frame.msgDetail), (_, value) => {
    if (!isFields(value) || !hasHeader(value, CARD_HEADER)) return value as unknown;
    const payload = fieldsOf(value.payload);
    return { ...value, payload: { ...payload, questions: itemsOf(payload.questions).map(shownElsewhere) } };
  });
  return { ...frame, msgDetail: isText ? JSON.stringify(detail) : detail };
}

/** Searches depth first, with a stack of its own because the sender decides how deep a frame is. */
export function findNamedDirectivePayload(root: unknown, header: ItemHeader): Fields | undefined {
  const visited = new Set<object>();
  const stack = [root];
  while (stack.length > 0) {
    const value = stack.pop();
    if (typeof value !== 'object' || value === null || visited.has(value)) continue;
    visited.add(value);
    if (!isFields(value) || !hasHeader(value, header)) {
      for (const member of Object.values(value).reverse()) stack.push(member);
    } else if (isFields(value.payload)) return value.payload;
  }
  return undefined;
}

export function hitlSignalFromInvokePayload(payload: Fields, turn: MobileTurn): CardSignal | undefined {
  const questions = parseMobileHitlQuestions(payload.questions);
  const [first] = questions;
  if (!first) return undefined;
  const source = textOf(payload.source) ?? 'permission_interrupt';
  const interruptId = interruptIdFromQuestionId(first.question_id) || (textOf(payload.request_id) ?? first.question_id);
  const askUserId = textOf(payload.ask_user_id);
  const card = { ...turn, interruptId, source, ...(askUserId && { askUserId }) };
  return QUESTION_SOURCES.includes(source)
    ? { kind: 'hitl-ask', ...card, questions }
    : { kind: 'hitl-approval', ...card, questions: [first] };
}

export function hitlResolvedFromInvokeRspPayload(
  payload: Fields,
  turn: MobileTurn,
): SignalOf<'hitl-resolved'> | undefined {
  const userCancel = payload.user_cancel === true;
  const answers = itemsOf(payload.answers);
  const questionIds = answers.flatMap((item) => firstId(item.question_id, item.questionId) ?? []);
  if (questionIds.length === 0 && !userCancel) return undefined;
  const responderDeviceId = textOf(payload.responder_device_id) ?? '';
  const [choice] = textsOf(answers[0]?.selected_options ?? answers[0]?.selectedOptions);
  return { kind: 'hitl-resolved', ...turn, questionIds, userCancel, responderDeviceId, ...(choice && { choice }) };
}
