/*
 * Writes one outgoing and one incoming frame through the sink into a temporary log folder, then
 * reads back the shared log and the conversation's own copy.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createLogger } from '#core/base';
import { createE2aFrameSink } from './frame-log.ts';

test('logs each frame as one line with secrets masked', async () => {
  const root = await mkdtemp(join(tmpdir(), 'frame-log-'));
  const log = createLogger(root);
  try {
    const observe = createE2aFrameSink(log);
    observe('out', { request_id: 'r1', params: { token: 'secret', session_id: 'c1' } });
    observe('in', { request_id: 'r1', body: { delta: { text: '两\n行' } } });
    log.dispose();
    const [day] = await readdir(root);
    const lines = (await readFile(join(root, day!, 'e2a-messages.log'), 'utf8')).trimEnd().split('\n');
    // Cuts the 24-character timestamp, which differs on each run. The six letters of `secret`
    // appear as `***_6`, and the line break inside the text stays escaped, so the frame keeps to
    // one line.
    expect(lines.map((line) => line.slice('2024-03-07 00:00:00.000 '.length))).toEqual([
      '[out] {"request_id":"r1","params":{"token":"***_6","session_id":"c1"}}',
      '[in] {"request_id":"r1","body":{"delta":{"text":"两\\n行"}}}',
    ]);
    const folder = join(root, day!, 'conversations');
    const [copy] = await readdir(folder);
    // The incoming frame names no conversation, so it gets here only because request r1 was linked
    // to c1 by the outgoing frame.
    expect((await readFile(join(folder, copy!), 'utf8')).trimEnd().split('\n')).toEqual(lines);
  } finally {
    await rm(root, { recursive: true, force: true });
  }
});
