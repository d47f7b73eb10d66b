/*
 * Turns the user's choices and typed text into answers. Drafts are keyed by the question's
 * position, and withChoice returns a new draft for each choice. askUserAnswers makes the
 * structured answers from them, and answersAsText builds on its result, so both follow the same
 * rules for "other" and for feedback.
 */
import type { AskUserAnswer, AskUserOption, AskUserQuestion } from '#shared/chat/questions';
import { withoutTagCharacters } from '#shared/lib/visible-text';
import type { AskUserDraft } from '../../chat-model/answer-draft.ts';
import { questionTitle } from '../../chat-model/expert-questions.ts';

export const EMPTY_DRAFT: AskUserDraft = { selected: [], custom: '' };

export function askUserOptionValue({ value, label }: AskUserOption): string {
  return value ?? label;
}

/** Whether this is the "other" option, which asks for custom text. */
export function isAskUserOtherOption({ value, label }: AskUserOption): boolean {
  // A Chinese label must end after the word or go on with a space or punctuation, so "其他（请说明）"
  // matches but "其他城市" doesn't.
  return /^(?:__)?other(?:__)?$/i.test(value ?? label) || /^(?:其他|其它|自定义)(?:$|[\s（(，:：…])/.test(label);
}

export function withChoice(draft: AskUserDraft, { multiSelect }: AskUserQuestion, value: string): AskUserDraft {
  // Choosing the same option again keeps it selected here, while in a multi-select question it
  // clears it.
  if (!multiSelect) return { ...draft, selected: [value] };
  const others = draft.selected.filter((each) => each !== value);
  return { ...draft, selected: others.length < draft.selected.length ? others : [...others, value] };
}

/** Returns one answer per question, including skipped ones. */
export function askUserAnswers(questions: AskUserQuestion[], drafts: Record<number, AskUserDraft>): AskUserAnswer[] {
  return questions.map(({ question, options, expertPlan }, index) => {
    // A question that was never touched has no draft.
    const { selected, custom } = drafts[index] ?? EMPTY_DRAFT;
    const others = options.filter(isAskUserOtherOption).map(askUserOptionValue);
    return {
      question,
      // Feedback on a plan replaces a choice that was made before it.
      selected_options: expertPlan && custom.trim() ? [] : selected.filter((value) => !others.includes(value)),
      ...(custom.trim() && { custom_input: withoutTagCharacters(custom).trim() }),
    };
  });
}

/** Returns the given answers as a message, each behind its question. */
export function answersAsText(questions: AskUserQuestion[], drafts: Record<number, AskUserDraft>): string {
  return askUserAnswers(questions, drafts)
    .flatMap(({ selected_options: selected, custom_input: custom }, index) => {
      // There is exactly one answer per question in the same order, so the index fits both lists.
      const question = questions[index]!;
      // The labels follow the order of the options, not the order in which they were chosen.
      const chosen = question.options.filter((option) => selected.includes(askUserOptionValue(option)));
      const answer = [...chosen.map(({ label }) => label), custom ?? []].flat().join('，');
      return answer ? `${questionTitle(question)}\n${answer}` : [];
    })
    .join('\n\n');
}
