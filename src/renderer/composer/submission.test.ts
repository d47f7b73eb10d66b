import { afterAll, expect, it, vi } from 'vitest';
import type { ExpertRecord } from '#shared/skills/experts';
import { stubPage } from '../store/testing/stub-page.ts';

afterAll(() => void vi.unstubAllGlobals());

it.each(['本地', '云端'] as const)(
  'an expert is chosen for one task only, also if it runs in %s',
  async (environment) => {
    const core = stubPage();
    const { startConversation } = await import('./submission.ts');
    const { useAppStore, useExpertStore, userSwitch } = await import('../store/index.ts');
    await userSwitch.switchTo('user');
    const editor = { id: 'editor', displayName: '文字编辑', quickPrompts: [] as string[] } as ExpertRecord;
    useExpertStore.getState().setPendingExpert(editor);
    await useAppStore.getState().setEnvironment(environment);
    useAppStore.getState().addComposerPrompt('new-task', '改稿子');

    core.onCreate = () => Promise.reject(new Error('没有回应'));
    await expect(startConversation([])).rejects.toThrow('没有回应');
    expect(useExpertStore.getState().pendingExpert).toEqual(editor);

    core.onCreate = () => {};
    await startConversation([]);
    expect(useExpertStore.getState().pendingExpert).toBeNull();
  },
);
