import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { UnsavedDocuments } from './unsaved-documents.ts';

test('the next window learns once what was lost, unless the user has signed out', async () => {
  const root = await mkdtemp(join(tmpdir(), 'unsaved-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const enter = async () => {
    const documents = new UnsavedDocuments({ warn: () => {} });
    await documents.enter({ uid: 'a', key: 'a', root, signal: new AbortController().signal });
    return documents;
  };
  const first = await enter();
  first.note(['报价.docx', '周报.pptx']);
  first.note(['报价.docx']);
  await first.close();

  const second = await enter();
  expect([second.takeLost(), second.takeLost()]).toEqual([['报价.docx'], []]);
  second.note(['预算.xlsx']);
  await second.leave();
  expect((await enter()).takeLost()).toEqual([]);
});
