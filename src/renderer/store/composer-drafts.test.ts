import { expect, it } from 'vitest';
import { openTask } from './testing/open-window.ts';

it('takes an uninstalled skill out of all drafts, and leaves the rest of them', async () => {
  const { state, id } = await openTask();
  for (const key of [id, 'new-task']) state().addComposerPrompt(key, '找出所有决定', ['minutes', 'polish']);
  state().dropSkillChips(['minutes']);
  const drafts = Object.values(state().composerDrafts).map(({ text, chips }) => [text, chips.map(({ name }) => name)]);
  expect(drafts).toEqual([
    ['找出所有决定', ['polish']],
    ['找出所有决定', ['polish']],
  ]);
});
