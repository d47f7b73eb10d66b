/*
 * Turns loosely typed parts of the cloud's replies into joined texts, references and tool steps.
 * The functions keep no state and return new values. Extraction drops an entry that lacks a
 * required field and continues with the rest. A step from `extractStepInfoCommands` can be passed
 * to `stepInfoToolOutput` for its printable result.
 */
import type { ReferenceItem } from '#shared/chat/chat';
import { type Fields, fieldsOf, firstText, itemsOf, textOf } from '#shared/lib/fields';
import { limitDepth } from '#shared/lib/json';
import { CLOUD_STATUS_PREFIX, STEP_INFO_NAME, STEP_INFO_NAMESPACE } from '#shared/mirror/protocol';
import { isHttpUrl } from '../store/file-locality.ts';

export interface StepInfoCommand {
  toolName: string;
  eventType: 'tool_call' | 'tool_result';
  displayName?: string;
  arguments?: unknown;
  success?: unknown;
  result?: unknown;
}

export function stripCloudStatusPrefix(text: string): string {
  return text.replace(CLOUD_STATUS_PREFIX, '');
}

/** A reply that restates a text may have it in several parts. Returns the parts with each text in one piece. */
export function joinTextParts(parts: Fields[]): Fields[] {
  const joined: Fields[] = [];
  for (const part of parts) {
    const field = part.kind === 'text' || part.kind === 'reasoningText' ? part.kind : undefined;
    const first = field && joined.find(({ kind }) => kind === field);
    // Text 'a', a file, then text 'b' become text 'ab' and the file: the joined text keeps the
    // first one's place. Writing here leaves the caller's parts alone, because `joined` holds
    // copies.
    if (first) first[field] = (firstText(first[field]) ?? '') + (firstText(part[field]) ?? '');
    else joined.push({ ...part });
  }
  return joined;
}

export function extractReferenceItems(data: unknown): ReferenceItem[] {
  return itemsOf(fieldsOf(fieldsOf(data).reference).items).flatMap(({ params, card }) => {
    const { title: rawTitle, subTitle, link } = fieldsOf(fieldsOf(card).params);
    const url = textOf(fieldsOf(fieldsOf(link).webLink).url);
    const title = textOf(rawTitle);
    // The name in the item's own params wins over the card's subtitle.
    const source = textOf(fieldsOf(params).name) ?? textOf(subTitle);
    return url && isHttpUrl(url) ? [{ url, ...(title && { title }), ...(source && { source }) }] : [];
  });
}

export function extractStepInfoCommands(data: unknown): StepInfoCommand[] {
  return itemsOf(fieldsOf(data).commands).flatMap(({ header, payload }): StepInfoCommand[] => {
    const { namespace, name } = fieldsOf(header);
    if (namespace !== STEP_INFO_NAMESPACE || name !== STEP_INFO_NAME) return [];
    const step = fieldsOf(limitDepth(payload));
    const { eventType } = step;
    const toolName = textOf(step.toolName);
    if (!toolName || (eventType !== 'tool_call' && eventType !== 'tool_result')) return [];
    // The checked values come after the spread to override the raw ones. `arguments`, `success`
    // and `result` pass through unchecked.
    return [{ ...step, toolName, eventType, displayName: textOf(step.displayName) }];
  });
}

export function stepInfoToolOutput({ result, success }: StepInfoCommand): { output?: string; isError: boolean } {
  const raw = typeof result === 'string' || result === undefined ? result : JSON.stringify(result);
  // Text entries win, then a plain string, then JSON: `{ a: 1 }` gives '{"a":1}'. Null gives no
  // output instead of the text 'null'. A missing `success` doesn't count as an error.
  return { output: resultText(result) ?? (result === null ? undefined : raw), isError: success === false };
}

function resultText(result: unknown): string | undefined {
  const texts = itemsOf(fieldsOf(result).content).flatMap(({ type, text }) =>
    type === 'text' && typeof text === 'string' ? [text] : [],
  );
  // Undefined lets the caller fall back to the raw result, whereas an empty text entry counts as
  // output.
  return texts.length > 0 ? texts.join('') : undefined;
}
