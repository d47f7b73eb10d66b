/*
 * Finds card questions and card answers in loosely typed frames and turns them into signals. Some
 * functions look for a payload, be it in a list of commands, in the parts of a message or anywhere
 * in a frame, and others turn a found payload into a signal for the turn that the caller names. A
 * payload without usable content gives undefined, so a result means that there is something to
 * show or settle. Separately, the cards in an agent's frame can be rewritten, which leaves the
 * given frame as it was.
 */
import { shownElsewhere } from '#core/frameworks';
import { cardKindOf, cardSourceOf, readCardQuestion } from '#shared/chat/card-questions';
import { type Fields, fieldsOf, isFields, itemsOf, textOf, textsOf } from '#shared/lib/fields';
import { hasHeader } from '#shared/mirror/frames';
import { type ItemHeader, interruptIdFromQuestionId } from '#shared/mirror/ids';
import { CARD_HEADER } from '#shared/mirror/protocol';
import { ANSWER_HEADERS, firstId } from './parts.ts';
import type { CardSignal, MobileHitlQuestion, MobileTurn, SignalOf } from './signals.ts';

function parseMobileHitlQuestions(value: unknown): MobileHitlQuestion[] {
  return itemsOf(value).flatMap((item) => {
    const { id, question, header, multiSelect, options, toolCallId, toolName, toolArgs } = readCardQuestion(item);
    // An item without a question or an id is dropped, so a card can end up with fewer questions
    // than were sent, or with none.
    if (!question || !id) return [];
    return [
      {
        question_id: id,
        question,
        header,
        multi_select: multiSelect,
        options: options.map(({ label, description }) => ({ label, description })),
        tool_call_id: toolCallId,
        tool_name: toolName,
        tool_args: toolArgs,
      },
    ];
  });
}

function payloadOfFirst(items: unknown, headers: ItemHeader[]): Fields | undefined {
  // The first item with a matching header decides: if its payload isn't a record, the result is
  // undefined, even if a later item matches too.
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
  // The reviver works from the innermost values outwards and leaves everything but cards alone. An
  // object is turned into text first, so the changes land in a copy. Text that isn't valid JSON
  // throws here.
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
      // The last member pushed is the first one popped, hence the reversal: for { a, b } the stack
      // gets b and then a, so a and all that lies below it are searched before b.
      for (const member of Object.values(value).reverse()) stack.push(member);
    } else if (isFields(value.payload)) return value.payload;
  }
  return undefined;
}

export function hitlSignalFromInvokePayload(payload: Fields, turn: MobileTurn): CardSignal | undefined {
  const questions = parseMobileHitlQuestions(payload.questions);
  const [first] = questions;
  if (!first) return undefined;
  const source = cardSourceOf(payload.source);
  // An empty interrupt id also moves on to the next choice, because of the `||`. The question's
  // own id comes last, so a card that gets this far has an id.
  const interruptId = interruptIdFromQuestionId(first.question_id) || (textOf(payload.request_id) ?? first.question_id);
  const askUserId = textOf(payload.ask_user_id);
  const card = { ...turn, interruptId, source, ...(askUserId && { askUserId }) };
  return { kind: cardKindOf(source) === 'ask-user' ? 'hitl-ask' : 'hitl-approval', ...card, questions };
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
  // Only the first answer gives a choice, and only its first option. An empty list under
  // selected_options doesn't fall through to selectedOptions; the choice is then left out.
  const [choice] = textsOf(answers[0]?.selected_options ?? answers[0]?.selectedOptions);
  return { kind: 'hitl-resolved', ...turn, questionIds, userCancel, responderDeviceId, ...(choice && { choice }) };
}
