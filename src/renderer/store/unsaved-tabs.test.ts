import { expect, test } from 'vitest';
import { findUnsavedTabs, holdUnsavedTab, saveTabs, settleUnsavedFiles, useWaitingFileUse } from './unsaved-tabs.ts';

test('a tab that can’t be saved keeps no other from being saved', async () => {
  const saved: string[] = [];
  const save = (name: string) => async () => saved.push(name) > 0;
  holdUnsavedTab('page', { name: '网页', hasChanges: async () => true });
  holdUnsavedTab('locked', { name: '计划.docx', save: () => Promise.reject(new Error('locked')) });
  holdUnsavedTab('file', { name: '周报.docx', save: save('file') });
  holdUnsavedTab('copy', { name: '预算.xlsx', saveToCloud: save('copy') });
  const tabIds = ['page', 'locked', 'file', 'copy', 'closed'];
  expect(await saveTabs(tabIds, false)).toEqual(['网页', '计划.docx']);
  expect(saved).toEqual(['file']);
  expect(await saveTabs(['copy'], true)).toEqual([]);
  expect(saved).toEqual(['file', 'copy']);

  holdUnsavedTab('page', { name: '网页', hasChanges: async () => false });
  expect(await findUnsavedTabs(tabIds)).toEqual(['locked', 'file', 'copy']);
});

test('a question that names an unsaved file waits for the user’s answer', async () => {
  holdUnsavedTab('report', { name: '报告.docx', path: '/work/报告.docx', save: async () => true });
  expect(await settleUnsavedFiles([], '把报告缩短')).toBe(true);
  const settled = settleUnsavedFiles([], '把报告.docx缩短');
  expect(useWaitingFileUse.getState().use?.tabIds).toEqual(['report']);
  useWaitingFileUse.getState().use!.answer(false);
  expect(await settled).toBe(false);
});
