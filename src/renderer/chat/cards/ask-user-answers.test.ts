/*
 * Covers how choices change a draft and how drafts become structured answers or a plain message.
 */
import { expect, test } from 'vitest';
import type { AskUserQuestion } from '#shared/chat/questions';
import { answersAsText, askUserAnswers, EMPTY_DRAFT, withChoice } from './ask-user-answers.ts';

/**
 * The first option has a value of its own, while the others are identified by their labels, so
 * both ways of naming a choice are tested.
 */
const question = (name: string, multiSelect: boolean): AskUserQuestion => ({
  question: name,
  multiSelect,
  options: [{ label: '甲', value: 'a' }, { label: '乙' }, { label: '其他' }],
});
const one = question('一', false);
const many = question('二', true);

test('replaces the selection in single-select questions and toggles it in multi-select ones', () => {
  expect(withChoice(withChoice(EMPTY_DRAFT, one, 'a'), one, '乙').selected).toEqual(['乙']);
  // The selection goes from [a] to [a, 乙] and, as the second "a" removes the first, to [乙].
  const chosen = ['a', '乙', 'a'].reduce((draft, value) => withChoice(draft, many, value), EMPTY_DRAFT);
  expect(chosen.selected).toEqual(['乙']);
});

test('returns an answer per question and replaces the "other" option with the custom text', () => {
  // The third question has no draft and still gets an empty answer, but the message below leaves
  // it out. The message also shows the label 甲 where the answer has the value "a".
  const drafts = { 0: { selected: ['其他'], custom: ' 按周 ' }, 1: { selected: ['a'], custom: '  ' } };
  expect(askUserAnswers([one, many, one], drafts)).toEqual([
    { question: '一', selected_options: [], custom_input: '按周' },
    { question: '二', selected_options: ['a'] },
    { question: '一', selected_options: [] },
  ]);
  expect(answersAsText([one, many, one], drafts)).toBe('一\n按周\n\n二\n甲');
});

test('feedback on an expert plan replaces an earlier choice', () => {
  const plan = { ...one, expertPlan: { planId: 'p', candidateCount: 0, members: [] } };
  const drafts = { 0: { selected: ['a'], custom: '换一位' } };
  expect(askUserAnswers([plan], drafts)).toEqual([{ question: '一', selected_options: [], custom_input: '换一位' }]);
});
