/*
 * Runs the stamp wait against a folder in which no agent ever writes a stamp, so each call ends in
 * false. Whether it really waited shows only in the log: a remembered miss returns silently. One
 * folder serves as both the workspace and the packaged resources.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { waitForTemplateStamp } from './template-stamp.ts';

test('waits only once for an agent that marks its settings in another way, until that agent is updated', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'template-stamp-'));
  onTestFinished(() => rm(dir, { recursive: true, force: true }));
  await writeFile(join(dir, 'config.yaml'), 'language: zh\n');
  const lines: string[] = [];
  const logLine = (line: string) => void lines.push(line);
  const log = { info: logLine, warn: logLine, error: logLine, writeAudit: () => {} };
  const folders = { workspaceDir: dir, packagedResourcesDir: dir };
  const hasWaited = async () => {
    lines.length = 0;
    expect(await waitForTemplateStamp(folders, log, 60, new AbortController().signal)).toBe(false);
    return lines.length > 0;
  };

  expect(await hasWaited()).toBe(true);
  expect(await hasWaited()).toBe(false);
  // A changed template gives another expected stamp, so the remembered miss no longer applies.
  await writeFile(join(dir, 'config.yaml'), 'language: en\n');
  expect(await hasWaited()).toBe(true);
});
