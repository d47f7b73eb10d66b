/*
 * Puts a script in the place of the agent program and reads back what its processes recorded. Each
 * process appends one JSON line to runs.jsonl in its working directory, but only once its first
 * stdin frame is complete. A test therefore has to send a frame and start the process in the
 * directory that it later passes to readTestRuns.
 */
import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { AGENT_PROGRAM } from '#shared/agent/agent-files';
import type { Platform } from '#shell';

/** Recorded by each test agent process when it starts. */
export interface TestRun {
  /**
   * Depends only on the arguments: "agent" with --desktop-run-agent, otherwise "gateway".
   */
  role: 'agent' | 'gateway';
  pid: number;
  args: string[];
  env: Record<string, string>;
  firstFrame: Record<string, unknown>;
  /** Contents of the agent's ".env" at startup. */
  settings: string;
  /** Whether an earlier process of the same role was still alive. */
  overlaps: boolean;
}

/**
 * A frame is a 4-byte little-endian length followed by JSON, so for "{}" the script waits for 4 +
 * 2 = 6 bytes. Earlier runs are read before its own line is appended, so a process never overlaps
 * with itself. It exits when stdin ends, unless --stay keeps it running. Backslashes are doubled
 * because this is a template string.
 */
const SOURCE = `
const { appendFileSync, existsSync, readFileSync } = require('node:fs');
const isAlive = (pid) => { try { process.kill(pid, 0); return true; } catch { return false; } };
const role = process.argv.includes('--desktop-run-agent') ? 'agent' : 'gateway';
const { pid, env } = process;
const read = (file) => existsSync(file) ? readFileSync(file, 'utf8') : '';
const runs = read('runs.jsonl').split('\\n').slice(0, -1).map((line) => JSON.parse(line));
const overlaps = runs.some((run) => run.role === role && isAlive(run.pid));
const settings = read('.env');
let received = Buffer.alloc(0);
process.stdin.on('data', function receive(chunk) {
  received = Buffer.concat([received, chunk]);
  if (received.length < 4 || received.length < 4 + received.readUInt32LE()) return;
  process.stdin.off('data', receive).resume();
  const firstFrame = JSON.parse(received.subarray(4, 4 + received.readUInt32LE()));
  const run = { role, pid, args: process.argv.slice(2), env, firstFrame, settings, overlaps };
  appendFileSync('runs.jsonl', JSON.stringify(run) + '\\n');
});
if (!process.argv.includes('--stay')) process.stdin.on('end', () => process.exit());
else setInterval(() => {}, 1000);
`;

/** Installs a fake agent executable that only records how it was started. */
export async function installTestAgent(resourcesDir: string, platform: Platform): Promise<string> {
  const program = platform.executable(join(resourcesDir, AGENT_PROGRAM));
  // The first line names the Node binary that runs the tests, so the script doesn't depend on the
  // PATH.
  const code = `#!${process.execPath}\n${SOURCE}`;
  await mkdir(dirname(program), { recursive: true });
  await writeFile(program, code, { mode: 0o755 });
  // The hash must cover the text exactly as written, including the first line.
  await writeFile(`${program}.sha256`, createHash('sha256').update(code).digest('hex'));
  // The script uses require, which would fail if a package.json further up declared ES modules.
  await writeFile(join(dirname(program), 'package.json'), '{ "type": "commonjs" }');
  return program;
}

export function readTestRuns(workspaceDir: string): TestRun[] {
  const file = join(workspaceDir, 'runs.jsonl');
  // The file appears with the first recorded run, so its absence means no runs yet.
  if (!existsSync(file)) return [];
  // A killed process may have left a partial last line.
  const lines = readFileSync(file, 'utf8').split('\n').slice(0, -1);
  return lines.map((line) => JSON.parse(line) as TestRun);
}
