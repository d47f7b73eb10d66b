import { expect, test } from 'vitest';
import { findUnsavedTabs, holdUnsavedTab, saveTabs } from './unsaved-tabs.ts';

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
