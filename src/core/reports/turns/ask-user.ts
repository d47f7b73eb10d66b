import { type CardQuestion, readCardQuestion } from '#shared/chat/card-questions';
import type { AskUserAnswer } from '#shared/chat/questions';
import { defined, isFields, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { optionTexts } from '../interactions/directives.ts';
import type { ReportAskUserAnswer } from '../topics/types.ts';
import type { ReportAskUserQuestion } from './types.ts';

/** Converts the local agent's questions. The caller masks the secrets in them. */
export function parseReportAskUserQuestions(
  interruptId: string,
  raw: unknown,
  { idStrategy, firstOnly }: { idStrategy: 'interrupt-index' | 'tool-call'; firstOnly?: boolean },
): ReportAskUserQuestion[] {
  if (!Array.isArray(raw)) return [];
  return (firstOnly ? raw.slice(0, 1) : raw).flatMap((row: unknown, index) => {
    const { question, header, multiSelect, options, textInput, ...card } = readCardQuestion(row);
    if (!question) return [];
    return defined({
      question_id: idStrategy === 'interrupt-index' ? `${interruptId}#${index}` : (card.toolCallId ?? interruptId),
      header,
      question,
      multi_select: multiSelect,
      options: options.map(({ label, description, recommended }) => defined({ label, description, recommended })),
      tool: parseTool(card),
      text_input: textInput && defined(textInput),
    });
  });
}

function parseTool({ toolName, toolArgs }: Partial<CardQuestion>): ReportAskUserQuestion['tool'] {
  if (!toolName) return undefined;
  const args = typeof toolArgs === 'string' ? parseJson(toolArgs.trim()) : toolArgs;
  return { tool_name: toolName, ...(isFields(args) && { tool_args: args }) };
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
