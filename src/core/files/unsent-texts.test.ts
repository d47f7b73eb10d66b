import { mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { UnsentTexts } from './unsent-texts.ts';

test('says so while the file cannot be read, and keeps what it holds', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'unsent-'));
  const path = join(dir, 'unsent-texts.json');
  // Fails like a file that another program holds.
  await symlink(path, path);
  const texts = new UnsentTexts(dir, { warn: () => {} });
  await expect(texts.read()).rejects.toThrow('暂时无法读取');
  await expect(texts.keep({ new: 2 })).rejects.toThrow('暂时无法读取');

  await rm(path);
  await writeFile(path, '{"old":1}');
  expect(await texts.read()).toEqual({ old: 1, new: 2 });
  await texts.keep({});
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual({ old: 1, new: 2 });
  await texts.close();
  await rm(dir, { recursive: true });
});
