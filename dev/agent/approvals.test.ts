/*
 * Checks how far each remembered choice of `Approvals` reaches, using a temporary workspace that
 * is removed even if an expectation fails.
 */
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Approvals } from './approvals.ts';

test('a call that is allowed for ever allows no other one', async () => {
  const workspace = await mkdtemp(join(tmpdir(), 'approvals-'));
  try {
    // `decide` writes its file into this folder without creating it.
    await mkdir(join(workspace, 'agent'));
    const run = (sessionId: string, command: string) => ({ sessionId, tool: 'run_command', args: { command } });
    expect(new Approvals(workspace).decide(run('s1', 'ls'), '永久记住')).toBe(true);

    // A new instance has no session memory, so the next answer can only come from the file.
    const approvals = new Approvals(workspace);
    expect(approvals.has(run('s2', 'ls'))).toBe(true);
    expect(approvals.has(run('s1', 'touch x'))).toBe(false);
    approvals.decide(run('s1', 'touch x'), '会话内记住');
    // A session's choice covers the tool, whatever its arguments.
    expect(approvals.has(run('s1', 'rm x'))).toBe(true);
    expect(approvals.has(run('s2', 'touch x'))).toBe(false);
  } finally {
    await rm(workspace, { recursive: true, force: true });
  }
});
