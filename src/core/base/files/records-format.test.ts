/*
 * Writes records through a `StateFile` and reads them back from disk, then clears them.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { editRecords, recordsFormat } from './records-format.ts';
import { StateFile } from './state-file.ts';

test('records that are written in several pieces are all read back', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'records-'));
  // Each call makes a new instance without any state, so what it reads must come from the file.
  const open = () => new StateFile(join(folder, 'texts.json'), recordsFormat({ parse: String, member: 'texts' }));
  // The quotes belong to the ids, so writing must escape them.
  const texts = Array.from({ length: 5 }, (_, index) => [`"${index}"`, '长'.repeat(100_000)] as const);
  await open().change(() => new Map(texts));
  expect([...(await open().read())]).toEqual(texts);
  await open().change(editRecords((all) => all.clear()));
  expect((await open().read()).size).toBe(0);
  await rm(folder, { recursive: true });
});
