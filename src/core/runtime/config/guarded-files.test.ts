import { writeFileSync } from 'node:fs';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { GuardedFiles } from './guarded-files.ts';

test('a foreign change in the middle of an edit is undone', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'guarded-'));
  const file = join(dir, 'config.yaml');
  await writeFile(file, 'rules');
  const onUndone = vi.fn();
  const files = new GuardedFiles({
    isValid: async (_, text, valid) => text === valid,
    restore: async (_, text, valid) => (text === valid ? undefined : { text: valid, isHarmless: false }),
    onUndone,
    log: { info() {}, warn() {}, error() {}, writeAudit() {} },
  });
  onTestFinished(async () => {
    await files.release();
    await rm(dir, { recursive: true });
  });
  await files.guard([file]);
  const patch = (text: string) => {
    writeFileSync(file, 'none');
    return text;
  };
  await files.edit(file, patch, () => undefined);
  await files.check();
  expect([await readFile(file, 'utf8'), onUndone.mock.calls]).toEqual(['rules', [[true, false]]]);
});
