import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { CONTROL_HOST_FILE } from '#shared/desktop/control-host';
import { encodeFrame, FrameDecoder } from '#shared/lib/frame-codec';
import { installTestHost } from './testing.ts';

test.runIf(process.platform === 'linux')(
  'the host mints for its pipe token only, and runs once',
  { timeout: 30_000 },
  async () => {
    const dir = await mkdtemp(join(tmpdir(), 'host-'));
    onTestFinished(() => rm(dir, { recursive: true }));
    const files = await installTestHost(dir);
    const [program, pipe] = [join(dir, CONTROL_HOST_FILE), join(dir, 'pipe')];
    const start = () => {
      const child = spawn(program, ['--host', '--pipe', pipe, '--owner-pid', String(process.pid)], {
        env: { ZARN_DA_TOKEN: 'right' },
      });
      onTestFinished(() => void child.kill());
      return child;
    };
    const mint = async (token: string) => {
      const frames = [
        { type: 'auth', token },
        { type: 'mint-client-token', ttlMs: 1000, id: 'req-1' },
      ];
      return new FrameDecoder().feed(await buffer(connect(pipe).end(Buffer.concat(frames.map(encodeFrame)))));
    };
    expect(execFileSync(program, ['--probe'], { encoding: 'utf8' })).toContain('"childSessionsEnabled":false');

    const first = start();
    await once(first.stdout, 'data');
    expect(await mint('wrong')).toEqual([]);
    expect(await mint('right')).toMatchObject([
      { id: 'req-1', ok: true, hostPid: first.pid, token: files.events('mint')[0]!.token },
    ]);
    expect((await once(start(), 'exit'))[0]).toBe(3);

    first.kill('SIGKILL');
    await once(first, 'exit');
    const second = start();
    await once(second.stdout, 'data');
    expect(await mint('right')).toMatchObject([{ hostPid: second.pid }]);
  },
);
