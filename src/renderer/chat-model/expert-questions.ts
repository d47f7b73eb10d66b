import type { AskUserAnswer, AskUserOption, AskUserQuestion } from '#shared/chat/questions';
import type { ExpertNoPlanDecision, ExpertPlanDisplay } from '#shared/skills/expert-plans';

/** The texts of a question about experts. If the agent sent none, they are taken from the question's paragraphs. */
export function expertQuestionDisplay({ question, expertPlan, expertNoPlan }: AskUserQuestion): ExpertPlanDisplay {
  const display = expertPlan?.display ?? expertNoPlan?.display;
  if (display) return display;
  const [heading = '', , hint] = question.split(/\n\s*\n/);
  const [title = '', ...lines] = heading.split('\n');
  return {
    title,
    ...(lines.length > 0 && { description: lines.join('\n') }),
    ...(hint !== undefined && { candidateHint: hint.trim() }),
  };
}

export function questionTitle(question: AskUserQuestion): string {
  const isAboutExperts = question.expertPlan || question.expertNoPlan;
  return (isAboutExperts && expertQuestionDisplay(question).title) || question.question;
}

/** What an option means when the agent found no expert for the task. */
export function expertNoPlanAction({ label, value }: AskUserOption): ExpertNoPlanDecision['decision'] {
  return /summon|召唤/i.test(value ?? label) ? 'summon' : 'continue';
}

/** Whether the user chose to pick experts themselves. */
export function answersSummonExperts({ options }: AskUserQuestion, answers: readonly AskUserAnswer[]): boolean {
  const chosen = new Set(answers.flatMap((answer) => answer.selected_options));
  return options.some(
    (option) =>
      (chosen.has(option.label) || chosen.has(option.value ?? option.label)) && expertNoPlanAction(option) === 'summon',
  );
}
