import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../cloud/testing/scripted-cloud.ts';
import { StoredMap } from './stored-map.ts';

test('many changes in a row share a few writes, and the last one is saved', async () => {
  const path = join(await temporaryFolder(), 'map.json');
  const map = new StoredMap<object>(path, { warn: () => expect.unreachable() });
  await map.load((fields) => fields);
  const stringify = vi.spyOn(JSON, 'stringify');
  onTestFinished(() => stringify.mockRestore());
  for (let id = 0; id < 100; id += 1) map.set(`${id}`, {});
  for (let id = 1; id < 100; id += 1) {
    map.delete(`${id}`);
    await undefined;
  }
  await map.close();
  expect(stringify.mock.calls.length).toBeLessThan(5);
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual({ 0: {} });
});
