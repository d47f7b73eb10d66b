/*
 * Runs real Node children from inline scripts through `spawnRuntime` and checks what reaches the
 * log and the pipes. `start` collects info, warning and error lines in one array, so an unexpected
 * warning also fails a comparison.
 */
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { encodeFrame, FrameDecoder } from '#shared/lib/frame-codec';
import { createPlatform } from '#shell';
import { spawnRuntime, waitForExit, writeSecretsFrame } from './runtime-child.ts';
import { buildRuntimeEnv } from './runtime-env.ts';

const platform = createPlatform();

function start(script: string, stdoutMode: 'log' | 'frames' = 'log') {
  const lines: string[] = [];
  const write = (line: string) => void lines.push(line);
  const log = { info: write, warn: write, error: write };
  const command = {
    command: process.execPath,
    args: ['-e', script],
    env: buildRuntimeEnv({}),
    stdoutMode,
    log,
    platform,
  };
  return { child: spawnRuntime(command), lines };
}

// The first cut, at byte 4, falls inside the second character, which takes bytes 3 to 5. The
// second, at byte 25, splits the token into "abc" and "def".
test('reassembles characters and secrets split across chunks before logging', async () => {
  const { child, lines } = start(`
    const text = Buffer.from('一个中文字 token=abcdef\\n');
    // The child waits for the parent between writes, so each write arrives as its own chunk.
    const pieces = [text.subarray(0, 4), text.subarray(4, 25), text.subarray(25)];
    const next = () => pieces.length ? process.stdout.write(pieces.shift()) : process.exit();
    process.stdin.on('data', next);
    next();
  `);
  child.stdout.on('data', () => child.stdin.write('next'));
  // "close" comes after the output streams have ended, whereas "exit" may come while lines are
  // still unread.
  await once(child, 'close');
  expect(lines).toEqual(['[runtime:out] 一个中文字 token=abcdef']);
});

test('logs output line by line in any supported encoding', async () => {
  const { child, lines } = start(`
    process.stdout.write('a\\r\\n\\r\\n  b  \\r\\n\\0');
    process.stdout.write(Buffer.from([0xc4, 0xe3, 0xba, 0xc3, 10]));
    process.stdout.write('x'.repeat(100000) + '\\nno end');
  `);
  await once(child, 'close');
  // The blank line is dropped, indentation stays and the NUL disappears. Of the 100000 x's the
  // first 64 KiB remain, and the last line is flushed when the stream ends.
  expect(lines).toEqual(['a', '  b', '你好', 'x'.repeat(65536), 'no end'].map((line) => `[runtime:out] ${line}`));
});

test('a child reads its secrets and replies in frames that are not logged', async () => {
  // The child echoes its stdin, so the reply is the very frame that was sent.
  const { child, lines } = start('console.error("ready"); process.stdin.pipe(process.stdout)', 'frames');
  const warnings: string[] = [];
  expect(writeSecretsFrame(child, { token: '密' }, (text) => warnings.push(text))).toBe(true);
  const [reply] = (await once(child.stdout, 'data')) as [Buffer];
  expect(new FrameDecoder().feed(reply)).toEqual([{ token: '密' }]);
  expect(reply).toEqual(encodeFrame({ token: '密' }));

  child.stdin.end();
  expect(writeSecretsFrame(child, {}, (text) => warnings.push(text))).toBe(false);
  expect(warnings).toEqual(['子进程 stdin 不可用，密钥包未下发（回退 env 形态）']);
  await once(child, 'close');
  expect(lines).toEqual(['[runtime:err] ready']);
});

test('waitForExit resolves on exit, on a failed start and on timeout', async () => {
  const { child } = start('process.stdin.resume()');
  // The child lives until its stdin ends, so the 10 ms pass first and the exit code is still null.
  await waitForExit(child, 10);
  expect(child.exitCode).toBeNull();
  child.stdin.end();
  await waitForExit(child, 20_000);
  expect(child.exitCode).toBe(0);
  // The "exit" event has already fired, so this must return from the recorded exit code instead of
  // waiting 20 seconds.
  await waitForExit(child, 20_000);

  const log = { info: () => {}, warn: () => {}, error: () => {} };
  await waitForExit(spawnRuntime({ command: '/no/such/program', args: [], env: {}, log, platform }), 20_000);
});

test('a child inherits only allowlisted environment variables', () => {
  const source = { PATH: '/bin', HTTPS_PROXY: 'http://p', ZARN_DATA_DIR: '/d', REZUVEVOVIZ_HOME: '/inherited' };
  // `REZUVEVOVIZ_HOME` isn't on the allowlist either, so its value comes from the overrides alone.
  expect(buildRuntimeEnv({ REZUVEVOVIZ_HOME: '/own' }, source)).toEqual({ PATH: '/bin', REZUVEVOVIZ_HOME: '/own' });
});
