/*
 * Runs real Node processes through the runner to check how a run ends, what it keeps of the output
 * and which options it refuses. The programs are scripts passed with `-e`, and the stopping cases
 * record process ids in a temporary folder so that the test can tell whether the whole tree is
 * gone. The last test calls the environment builder directly.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createPlatform } from '#shell/platform/create';
import { temporaryFolder } from '../testing/fixture.ts';
import { connectorProcessEnvironment } from './environment.ts';
import { type ConnectorProcessOptions, runConnectorProcess } from './runner.ts';

const platform = createPlatform();
const run = (script: string, options: Partial<ConnectorProcessOptions> = {}) =>
  runConnectorProcess({ executable: process.execPath, args: ['-e', script], cwd: process.cwd(), ...options }, platform);

/**
 * The child inherits the output pipes and doesn't exit by itself, so `close` can't come while it
 * lives, even after its parent has exited.
 */
const WITH_CHILD = `const child = require('child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'inherit' });
  require('fs').writeFileSync('pids', JSON.stringify([process.pid, child.pid]));`;
const FLOOD = `const more = () => process.stdout.write('x'.repeat(65536), more); more();`;

test.each([
  ['hangs', '', 'PROCESS_TIMEOUT'],
  ['floods its output', FLOOD, 'PROCESS_OUTPUT_FLOOD'],
  ['exits while its child holds the output', 'process.exit()', 'PROCESS_TIMEOUT'],
  ['is cancelled', '', 'PROCESS_ABORTED'],
])('a program that %s is ended with its children', async (_title, script, code) => {
  const cwd = temporaryFolder();
  const cancel = new AbortController();
  // The run sets its deadline before its first `await`, so the spy can be removed right after the
  // call. The odd delay singles out that timer, and calling its callback later stands for the
  // timeout without the wait.
  const timers = vi.spyOn(globalThis, 'setTimeout');
  const running = run(WITH_CHILD + script, { cwd, signal: cancel.signal, timeoutMs: 654_321 });
  const [timeOut] = timers.mock.calls.find(([, ms]) => ms === 654_321)!;
  timers.mockRestore();
  const pids = await vi.waitFor(() => JSON.parse(readFileSync(join(cwd, 'pids'), 'utf8')) as number[], 30_000);
  // A flood ends the program without any other cause, perhaps already.
  if (code !== 'PROCESS_OUTPUT_FLOOD') expect(platform.isAlive(pids[1]!)).toBe(true);

  if (code === 'PROCESS_ABORTED') cancel.abort();
  if (code === 'PROCESS_TIMEOUT') timeOut();
  await expect(running).rejects.toMatchObject({ code });
  // No wait is needed here, because a stopped run rejects only after the kill of its tree has
  // finished.
  expect(pids.filter((pid) => platform.isAlive(pid))).toEqual([]);
});

test('both streams share one budget, and allowed pages are announced once, also beyond it', async () => {
  const lines = [
    'DEVU_AUTH_URL https://a.example.com/1',
    '\u001B[32mDEVU_AUTH_URL https://a.example.com/1\u001B[0m',
    'DEVU_AUTH_URL https://evilexample.com/',
    'DEVU_AUTH_URL http://example.com/',
    'DEVU_AUTH_URL https://example.com:8443/',
    'DEVU_AUTH_URL https://user@example.com/',
    '{"type":"auth-url","url":"https://example.com/2"}',
  ];
  const urls: string[] = [];
  // The streams add up to over 1.8 million bytes, beyond the default budget of 1,048,576. The
  // announcements come last, and the final one has no line feed, so it's passed on only when the
  // stream ends.
  const { stdout, stderr, outputTruncated } = await run(
    `console.error('e'.repeat(614400)); console.log('o'.repeat(1200000)); process.stdout.write(${JSON.stringify(lines.join('\n'))})`,
    { authorizationDomains: ['Example.com'], onAuthorizationEvent: ({ url }) => urls.push(url) },
  );
  expect([stdout.length + stderr.length, outputTruncated]).toEqual([1024 * 1024, true]);
  expect(urls).toEqual(['https://a.example.com/1', 'https://example.com/2']);
});

// 900,001 is one millisecond over the limit. A missing program passes the checks and fails only
// when it's spawned.
test.each<[Partial<ConnectorProcessOptions>, string]>([
  [{ executable: 'node' }, 'INVALID_PROCESS_OPTIONS'],
  [{ timeoutMs: 900_001 }, 'INVALID_PROCESS_OPTIONS'],
  [{ env: { node_options: '--require x' } }, 'INVALID_PROCESS_OPTIONS'],
  [{ executable: join(process.cwd(), 'missing') }, 'PROCESS_START_FAILED'],
])('%j fails with %s', async (options, code) => {
  await expect(run('', options)).rejects.toMatchObject({ code });
});

test('only allowed variables are inherited, and explicit ones replace them in any case', () => {
  const inherited = { Path: 'old', TEMP: 'temp', TZ: 'UTC', CLOUD_DRIVE_CLIENT_SECRET: 'secret' };
  expect(connectorProcessEnvironment({ path: 'new', temp: undefined }, inherited)).toEqual({ path: 'new', TZ: 'UTC' });
});
