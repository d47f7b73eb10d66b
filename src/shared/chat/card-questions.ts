import { PROMPT_SOURCES } from '../agent/protocol.ts';
import { fieldsOf, itemsOf, textOf } from '../lib/fields.ts';
import type { ApprovalRequest } from './questions.ts';

/** One question of an agent's card. Agents write the names of its members in several ways. */
export interface CardQuestion {
  id?: string;
  question?: string;
  header?: string;
  multiSelect: boolean;
  options: { label: string; value?: string; description?: string; recommended?: true }[];
  toolCallId?: string;
  toolName?: string;
  skillName?: string;
  toolArgs?: unknown;
  textInput?: { enabled: boolean; placeholder?: string; required?: boolean };
}

/** What the agent calls the answer that allows a single call. */
export const ALLOW_ONCE = '本次允许';

/** Whether a card can be answered for the user. Another agent may name its options differently. */
export function offersAllowOnce({ presentation }: Pick<ApprovalRequest, 'presentation'>): boolean {
  return presentation.options.some(({ label }) => label === ALLOW_ONCE);
}

const MULTI_SELECT_KEYS = ['multi_select', 'multiSelect', 'multiple', 'allow_multiple', 'allowMultiple', 'multi'];

/** Returns what kind of card the source raises. A kind that isn't known is an approval, so that the user sees it. */
export function cardKindOf(source: string): 'approval' | 'ask-user' {
  return PROMPT_SOURCES.includes(source) ? 'ask-user' : 'approval';
}

export function cardSourceOf(source: unknown): string {
  return textOf(source) ?? 'permission_interrupt';
}

export function readCardQuestion(raw: unknown): CardQuestion {
  const item = fieldsOf(raw);
  const { enabled, placeholder, required } = fieldsOf(item.text_input ?? item.textInput);
  return {
    id: textOf(item.question_id) ?? textOf(item.questionId),
    question: textOf(item.question),
    header: textOf(item.header),
    multiSelect: MULTI_SELECT_KEYS.some((key) => item[key] === true),
    options: itemsOf(item.options).flatMap((option) => {
      const value = textOf(option.value);
      const label = textOf(option.label) ?? value;
      const recommended = option.recommended === true || undefined;
      return label ? [{ label, value, description: textOf(option.description), recommended }] : [];
    }),
    toolCallId: textOf(item.tool_call_id) ?? textOf(item.toolCallId),
    toolName: textOf(item.tool_name) ?? textOf(item.toolName),
    skillName: textOf(item.skill_name) ?? textOf(item.skillName),
    toolArgs: item.tool_args ?? item.toolArgs,
    ...(typeof enabled === 'boolean' && {
      textInput: {
        enabled,
        placeholder: textOf(placeholder),
        required: typeof required === 'boolean' ? required : undefined,
      },
    }),
  };
}
