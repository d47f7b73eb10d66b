/*
 * Checks that dropping ask-user cards or answers trims the given ids, ignores unknown ones and
 * returns the very same state object if nothing matches.
 */
import { expect, test } from 'vitest';
import {
  applyAskUserCard,
  applyAskUserResponse,
  createTurnState,
  dropAskUserCards,
  dropAskUserResponses,
} from './turn-state.ts';

const questions = [{ question_id: 'q', question: '继续？', multi_select: false, options: [] }];
const idsOf = (items: { interruptId: string }[]) => items.map(({ interruptId }) => interruptId);

test('drops the named cards and answers, and keeps the state if none matches', () => {
  let turn = createTurnState({ conversationId: 'c', runId: 'i', query: '问', sandboxType: 'local' });
  for (const interruptId of ['a', 'b', 'c']) turn = applyAskUserCard(turn, { interruptId, source: 's', questions });
  // No card has the id x or y, so these answers leave the three cards in place.
  for (const interruptId of ['x', 'y'])
    turn = applyAskUserResponse(turn, { interruptId, userCancel: true, answers: [] });

  expect(idsOf(dropAskUserCards(turn, [' a ', 'c', 'x']).askUserCards)).toEqual(['b']);
  expect(idsOf(dropAskUserResponses(turn, [' y', 'a']).askUserResponses)).toEqual(['x']);
  // toBe compares identity, so an equal copy of the state would fail here.
  expect(dropAskUserCards(turn, [' ', 'x'])).toBe(turn);
  expect(dropAskUserResponses(turn, [])).toBe(turn);
});
