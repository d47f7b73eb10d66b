/*
 * Leads the user through a prompt's questions and sends all answers together after the last one.
 * The drafts and the current position live in the card's state, start from what the store has kept
 * for the prompt, and are handed to keepAnswer whenever they change. A plain single choice or a
 * submitted form goes on through advance, which shows the next question or resolves the prompt.
 * The pager only changes the position, so questions can be skipped or revisited.
 */
import { ChevronLeft, ChevronRight, MessageCircleQuestionMark } from 'lucide-react';
import { type FormEvent, type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { AskUserOption } from '#shared/chat/questions';
import { visibleText } from '#shared/lib/visible-text';
import type { AskUserDraft } from '../../chat-model/answer-draft.ts';
import { expertNoPlanAction, expertQuestionDisplay, questionTitle } from '../../chat-model/expert-questions.ts';
import type { RunAskUser } from '../../chat-model/run.ts';
import { continueInComposer } from '../../composer/editing-surface.tsx';
import { useAppStore } from '../../store/index.ts';
import { Button } from '../../ui/button.tsx';
import {
  answersAsText,
  askUserAnswers,
  askUserOptionValue,
  EMPTY_DRAFT,
  isAskUserOtherOption,
  withChoice,
} from './ask-user-answers.ts';
import { ExpertPlanDetails } from './expert-plan-details.tsx';
import { HitlCard } from './hitl-card.tsx';
import { HitlOption } from './hitl-option.tsx';
import styles from './hitl-card.module.css';

/** Shows the agent's questions one at a time. Render with a distinct `key` per prompt. */
export function AskUserCard({ prompt: { id, conversationId, questions, status } }: { prompt: RunAskUser }) {
  const resolveAskUser = useAppStore((state) => state.resolveAskUser);
  const keepAnswer = useAppStore((state) => state.keepAnswer);
  // Read once when the card mounts and without subscribing, so later changes in the store can't
  // overwrite what is being typed.
  const [kept] = useState(() => useAppStore.getState().answersInProgress[id]);
  const [drafts, setDrafts] = useState(kept?.drafts ?? {});
  const [current, setCurrent] = useState(kept?.current ?? 0);
  useEffect(
    () => keepAnswer(id, { drafts, current, conversationId, text: answersAsText(questions, drafts) }),
    [id, drafts, current, conversationId, questions, keepAnswer],
  );
  const input = useRef<HTMLTextAreaElement>(null);

  // The question may be answered on another device, or its turn may end, while the user is typing here.
  useLayoutEffect(() => {
    // The element is captured now because the ref may already be cleared when the cleanup runs. It
    // has to be a layout effect: its cleanup runs before the field leaves the document, while the
    // field can still have the focus.
    const field = input.current!;
    return () => {
      // Read at cleanup time, since the runs of the last render may be outdated. If the prompt is
      // still open, the card has merely been hidden, and its text stays with the kept answer
      // instead of moving to the composer.
      const isOpen = Object.values(useAppStore.getState().runs).some(({ askUser }) => askUser?.id === id);
      if (!isOpen && document.activeElement === field && field.value.trim()) continueInComposer(field.value);
    };
  }, [id]);

  const question = questions[current]!;
  const title = questionTitle(question);
  const draft = drafts[current] ?? EMPTY_DRAFT;
  const isLast = current === questions.length - 1;
  const isBusy = status === 'submitting';
  // "Other" alone says nothing.
  const [answer] = askUserAnswers([question], { 0: draft });
  // The single question is passed with its draft under 0, whatever its real position. Choosing
  // just "other" with a blank field gives no selected options and no custom input, so it doesn't
  // count as answered.
  const isAnswered = answer!.selected_options.length > 0 || answer!.custom_input !== undefined;
  const display = question.expertPlan || question.expertNoPlan ? expertQuestionDisplay(question) : undefined;
  // Feedback on a plan asks for a new plan, which contradicts every option.
  const hasFeedback = question.expertPlan !== undefined && draft.custom.trim() !== '';

  // Takes the drafts as an argument because a choice made just now isn't in this render's state
  // yet. Reading the state here would send the last question without its choice.
  function advance(given: Record<number, AskUserDraft>): void {
    // On the card, number keys work for the next question. In the field, an answered text would go to the composer too.
    const card = input.current!.closest('section')!;
    if (card.contains(document.activeElement)) card.focus();
    // Sends an answer for each question, also for those that the user skipped with the pager.
    if (isLast) return void resolveAskUser(id, askUserAnswers(questions, given));
    setCurrent(current + 1);
    // Without options, typing is the only way to answer, so the field gets the focus. It is the
    // same element for all questions, so it can be focused before the next one is rendered.
    if (questions[current + 1]!.options.length === 0) input.current!.focus();
  }

  function choose(option: AskUserOption): void {
    const next = { ...drafts, [current]: withChoice(draft, question, askUserOptionValue(option)) };
    setDrafts(next);
    // "Other" waits for text instead of advancing, and a multi-select question waits for the form
    // to be submitted, as more choices may follow.
    if (isAskUserOtherOption(option)) input.current?.focus();
    else if (!question.multiSelect) advance(next);
  }

  function submitByEnter(event: KeyboardEvent<HTMLTextAreaElement>): void {
    // Enter also confirms an IME composition.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    // Keeps Enter from adding a line break to the field. Shift+Enter still adds one.
    event.preventDefault();
    // Unlike a form's submit(), this fires the submit event, so the handler below runs.
    event.currentTarget.form!.requestSubmit();
  }

  function submit(event: FormEvent): void {
    event.preventDefault();
    // The disabled button isn't enough, as Enter in the field requests a submission without it.
    if (!isAnswered || isBusy) return;
    advance(drafts);
  }

  return (
    <HitlCard
      icon={MessageCircleQuestionMark}
      title={title}
      details={display && <ExpertPlanDetails display={display} members={question.expertPlan?.members} />}
      isNumbered={!question.multiSelect && question.options.length > 0}
      pager={questions.length > 1 && <QuestionPager current={current} total={questions.length} onGo={setCurrent} />}
      testId="ask-user-card"
    >
      {question.options.map((option, index) => {
        const isSelected = draft.selected.includes(askUserOptionValue(option));
        // Only serves as part of the option's test id.
        const action = question.expertNoPlan && !isAskUserOtherOption(option) ? expertNoPlanAction(option) : undefined;
        // For single-select questions isChecked stays undefined, and the choice is marked by
        // isSelected alone.
        return (
          <HitlOption
            key={askUserOptionValue(option)}
            index={index + 1}
            label={option.label}
            description={display ? undefined : option.description}
            isExpertChoice={display !== undefined}
            title={hasFeedback ? '先告诉PelvoDevu你的想法，或清空输入后直接选择' : undefined}
            testId={action && `dynamic-expert-no-plan-${action}`}
            isChecked={question.multiSelect ? isSelected : undefined}
            isSelected={isSelected}
            disabled={isBusy || hasFeedback}
            onChoose={() => choose(option)}
          />
        );
      })}
      <form className={styles.answer} onSubmit={submit}>
        <textarea
          ref={input}
          rows={1}
          value={draft.custom}
          placeholder={
            display?.feedbackPlaceholder ?? (question.options.length > 0 ? '或者输入你的想法' : '输入你的回答')
          }
          aria-label={`自定义回答：${visibleText(title)}`}
          disabled={isBusy}
          onKeyDown={submitByEnter}
          onChange={({ target }) => setDrafts({ ...drafts, [current]: { ...draft, custom: target.value } })}
        />
        <Button type="submit" kind="primary" disabled={!isAnswered || isBusy} data-once>
          {isLast ? '提交' : '下一题'}
        </Button>
      </form>
    </HitlCard>
  );
}

interface QuestionPagerProps {
  /**
   * Counted from 0, like the number given to onGo. Only the text adds 1, so the first of three
   * shows "1 / 3".
   */
  current: number;
  total: number;
  onGo(question: number): void;
}

/**
 * Disabling the buttons at both ends keeps the position within the list, which the card relies on
 * when it looks up the current question.
 */
function QuestionPager({ current, total, onGo }: QuestionPagerProps) {
  return (
    <span className={styles.pager}>
      <button type="button" aria-label="上一题" disabled={current === 0} onClick={() => onGo(current - 1)}>
        <ChevronLeft />
      </button>
      {`${current + 1} / ${total}`}
      <button type="button" aria-label="下一题" disabled={current === total - 1} onClick={() => onGo(current + 1)}>
        <ChevronRight />
      </button>
    </span>
  );
}
