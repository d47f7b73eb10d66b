import type { AskUserAnswer } from '#shared/chat/questions';
import { type Fields, isFields, itemsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { optionTexts } from '../interactions/directives.ts';
import { defined } from '../interactions/rows.ts';
import type { ReportAskUserAnswer } from '../topics/types.ts';
import type { ReportAskUserQuestion } from './types.ts';

const MULTI_SELECT_KEYS = ['multi_select', 'multiSelect', 'multiple', 'allow_multiple', 'allowMultiple', 'multi'];

/** Converts the local agent's questions. The caller masks the secrets in them. */
export function parseReportAskUserQuestions(
  interruptId: string,
  raw: unknown,
  { idStrategy, firstOnly }: { idStrategy: 'interrupt-index' | 'tool-call'; firstOnly?: boolean },
): ReportAskUserQuestion[] {
  if (!Array.isArray(raw)) return [];
  return (firstOnly ? raw.slice(0, 1) : raw).flatMap((row: unknown, index) => {
    const question = isFields(row) && textOf(row.question);
    if (!question) return [];
    const toolCallId = textOf(row.tool_call_id) ?? textOf(row.toolCallId) ?? interruptId;
    return defined({
      question_id: idStrategy === 'interrupt-index' ? `${interruptId}#${index}` : toolCallId,
      header: textOf(row.header),
      question,
      multi_select: MULTI_SELECT_KEYS.some((key) => row[key] === true),
      options: itemsOf(row.options).flatMap(parseOption),
      tool: parseTool(row),
      text_input: parseTextInput(row.text_input ?? row.textInput),
    });
  });
}

function parseOption(option: Fields): ReportAskUserQuestion['options'] {
  const label = textOf(option.label) ?? textOf(option.value);
  const recommended = option.recommended === true || undefined;
  return label ? [defined({ label, description: textOf(option.description), recommended })] : [];
}

function parseTool(row: Fields): ReportAskUserQuestion['tool'] {
  const name = textOf(row.tool_name) ?? textOf(row.toolName);
  if (!name) return undefined;
  const given = row.tool_args ?? row.toolArgs;
  const args = typeof given === 'string' ? parseJson(given.trim()) : given;
  return { tool_name: name, ...(isFields(args) && { tool_args: args }) };
}

function parseTextInput(input: unknown): ReportAskUserQuestion['text_input'] {
  if (!isFields(input) || typeof input.enabled !== 'boolean') return undefined;
  const required = typeof input.required === 'boolean' ? input.required : undefined;
  return defined({ enabled: input.enabled, placeholder: textOf(input.placeholder), required });
}

/**
 * Returns the question of each answer. No question is answered twice, or one approval would count for another. Texts
 * are matched first, in order. The position counts only for an answer whose text names no question.
 */
export function matchAnswersToQuestions<Q extends { question: string }>(
  questions: readonly Q[],
  answers: readonly { question?: string }[],
): (Q | undefined)[] {
  const open = new Set(questions);
  const take = (question: Q | undefined) => (question && open.delete(question) ? question : undefined);
  const named = answers.map((answer) =>
    questions.filter(({ question }) => question.trim() === textOf(answer.question)),
  );
  return named
    .map((candidates) => take(candidates.find((question) => open.has(question))))
    .map((matched, index) => (named[index]!.length > 0 ? matched : take(questions[index])));
}

export function buildReportAskUserAnswers(
  questions: readonly ReportAskUserQuestion[],
  answers: readonly Partial<AskUserAnswer>[],
): ReportAskUserAnswer[] {
  const matched = matchAnswersToQuestions(questions, answers);
  return answers.flatMap((answer, index) => {
    const id = textOf(matched[index]?.question_id);
    const selected = optionTexts(answer.selected_options);
    return id
      ? [defined({ question_id: id, selected_options: selected, custom_text: textOf(answer.custom_input) })]
      : [];
  });
}
