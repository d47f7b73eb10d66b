/*
 * Runs a real logger against a fresh temporary folder and reads back the files it wrote. The tests
 * set the clock through `now`. Ordinary lines are written synchronously, so a file can be read
 * right after the call, while batched lines wait for a timer, a long batch or the next ordinary
 * line.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { conversationLogFileName } from './lines.ts';
import { createLogger, type Logger } from './logger.ts';

let dir: string;
let now: Date;
let log: Logger;

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'log-'));
  // This is 23:59:59.999 in UTC+8, one millisecond before the day folder changes.
  now = new Date('2024-03-06T15:59:59.999Z');
  log = createLogger(dir, () => now);
});

afterEach(() => {
  // Dispose first: it flushes batched lines and closes the files, which must not happen after
  // their folder is gone.
  log.dispose();
  rmSync(dir, { recursive: true });
});

const read = (file: string) => readFileSync(join(dir, file), 'utf8');

test('switches day folders at midnight China Standard Time', () => {
  log.info('[runtime] 之前');
  now = new Date('2024-03-06T16:00:00.000Z');
  log.warn('之后', { requestId: 'r1' });
  expect(read('2024-03-06/main.log')).toBe('2024-03-06 23:59:59.999 INFO [runtime] 之前\n');
  expect(read('2024-03-07/main.log')).toBe('2024-03-07 00:00:00.000 WARN [app] 之后 req=r1\n');
});

test('writes a separate log for each conversation', () => {
  log.info('[a] 一', { conversationId: 'c1' });
  log.info('[a] 二 conversationId=c1|more');
  // The id pattern stops before ")", so it captures "(空". That still counts as a placeholder, and
  // the line goes to the main log only.
  log.info('[a] 三 sessionid=(空)');
  const lines = read(`2024-03-06/conversations/${conversationLogFileName('c1')}`)
    .trimEnd()
    .split('\n');
  expect(lines.map((line) => line.slice(-1))).toEqual(['一', 'e']);
});

test('writes batched lines later, in order, and masks a secret that was replaced meanwhile', async () => {
  let secret = 'first-secret';
  log.guard(() => [secret]);
  log.info(`[a] 一 ${secret}`, { isBatched: true, conversationId: 'c1' });
  secret = 'second-secret';
  // An ordinary line flushes the batch first, which keeps the order. The batch is masked with the
  // secrets saved when its first line was added, so the replaced one is still found.
  log.warn('[a] 二');
  log.info('[a] 三', { isBatched: true });
  await expect.poll(() => read('2024-03-06/main.log')).toMatch(/一 \*{3}_12\n.*二\n.*三\n$/);
  expect(read(`2024-03-06/conversations/${conversationLogFileName('c1')}`)).toMatch(/一 \*{3}_12\n$/);
});

test('writes a long batch at once', () => {
  // The first line exceeds the batch limit of 50,000 characters and is flushed at once. The second
  // is still waiting when the file is read.
  for (const line of ['一'.repeat(60_000), '二']) log.info(line, { isBatched: true });
  expect(read('2024-03-06/main.log')).toMatch(/一\n$/);
});

test('masks guarded secrets in every file, even in truncated values', () => {
  const secret = 's3cret"\\token-'.repeat(10);
  log.guard(() => ['', 's3cret', secret]);
  log.info(`token=${secret}`, { conversationId: 'c1' });
  log.writeRaw('e2a-messages.log', JSON.stringify({ secret }));
  log.writeAudit({
    event: 'auth.login',
    source: 'renderer',
    result: 'failed',
    // The 512-character limit falls inside the secret.
    details: { reason: 'x'.repeat(500) + secret, headers: { a: 1 } },
  });
  const main = read('2024-03-06/main.log');
  const all = [main, read('2024-03-06/e2a-messages.log'), read('2024-03-06/audit.log')].join('');
  expect(all).not.toContain('s3cret');
  // The short secret is part of the long one. If it were replaced first, the long one would no
  // longer match and its length of 140 wouldn't appear.
  expect(main).toContain(`token=***_${secret.length}`);
  expect(all).toContain('"headers":"[redacted]"');
});

test('completes an audit record and overrides a forged timestamp', () => {
  const forged = { event: 'app.exit', source: 'main', result: 'started', timestamp: 'never' } as const;
  log.writeAudit(forged);
  expect(JSON.parse(read('2024-03-06/audit.log'))).toEqual({
    event: 'app.exit',
    source: 'main',
    result: 'started',
    actor: { type: 'system' },
    schemaVersion: 1,
    eventId: expect.stringMatching(/^[\da-f-]{36}$/),
    timestamp: now.toISOString(),
  });
});

test('rotates a full file and keeps one previous file', () => {
  const megabyte = 'x'.repeat(1024 * 1024 - 1);
  for (let i = 0; i < 23; i += 1) log.writeRaw('big.log', megabyte);
  // Cut to 10 MiB, which also drops the newline. It doesn't fit after the 3 MiB, so it starts a
  // new file, and "last" then rotates that one.
  log.writeRaw('big.log', 'x'.repeat(20 * 1024 * 1024));
  log.writeRaw('big.log', 'last');
  expect(read('2024-03-06/big.log')).toBe('last\n');
  expect(statSync(join(dir, '2024-03-06/big.old.log')).size).toBe(10 * 1024 * 1024);
});

test('goes on in a full file that cannot be renamed', () => {
  // A folder with the name of the old file makes the rename fail.
  mkdirSync(join(dir, '2024-03-06/big.old.log'), { recursive: true });
  log.writeRaw('big.log', 'x'.repeat(10 * 1024 * 1024));
  for (const line of ['one', 'two']) log.writeRaw('big.log', line);
  expect(read('2024-03-06/big.log').slice(-9)).toBe('xone\ntwo\n');
});

test('logging never throws', () => {
  const cyclic: Record<string, unknown> = {};
  // JSON.stringify throws on a cycle, and the logger swallows that error.
  cyclic.self = cyclic;
  log.writeAudit({ event: 'a.b', source: 'main', result: 'success', details: cyclic });
  const nowhere = createLogger('/dev/null/logs');
  nowhere.error('lost');
  nowhere.dispose();
});
