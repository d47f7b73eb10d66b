/*
 * Runs the broker with real shim processes and checks what crosses between them. `start` opens a
 * broker on a folder and writes the `demo` command there, and the tests then call that command as
 * a child process. They cover arguments, output and exit code, the broker file's token and
 * lifetime, and the cancelling of a call. The Windows command file is checked as text alone, so
 * that test runs on any platform.
 */
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join, win32 } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createPlatform } from '#shell/platform/create';
import { temporaryFolder } from '../testing/fixture.ts';
import { type BrokerOptions, startConnectorCommandBroker } from './broker.ts';
import { commandFile } from './shims.ts';

const HOST = join(process.cwd(), 'resources/connector-host/host.cjs');
/**
 * Returns what it received as stdout. The exit code 3 and the stderr text differ from those of a
 * refused call, so they show that the result came from here.
 */
const echo: BrokerOptions['onInvoke'] = async (...[id, args, cwd]) => ({
  stdout: JSON.stringify([id, args, cwd]),
  stderr: 'note',
  exitCode: 3,
});

async function start(root: string, onInvoke = echo) {
  const broker = await startConnectorCommandBroker({ root, platform: createPlatform(), onInvoke });
  // Harmless after a test has closed the broker itself, because a repeated `close` returns the
  // first one's promise.
  onTestFinished(() => broker.close());
  broker.writeShim('demo', process.execPath, HOST);
  return broker;
}

const callShim = (root: string) => promisify(execFile)(process.execPath, [join(root, 'znw-demo.cjs')]);

test.runIf(process.platform !== 'win32')('the shell script passes a call through, from an awkward folder', async () => {
  const dir = temporaryFolder();
  // The shell would split this path at the spaces and expand `$HOME` and the backticks if the
  // script didn't quote it.
  const root = join(dir, '张三 $HOME `id`');
  mkdirSync(root);
  // A link waits where the command file goes. Writing through it would create `victim`.
  symlinkSync(join(dir, 'victim'), join(root, 'znw-demo.cmd'));
  await start(root);
  // `execFile` rejects on a non-zero exit code, so a call that passes through correctly arrives as
  // a rejection.
  await expect(promisify(execFile)(join(root, 'znw-demo'), ['a b', '"$中"'], { cwd: dir })).rejects.toMatchObject({
    code: 3,
    stdout: JSON.stringify(['demo', ['a b', '"$中"'], dir]),
    stderr: 'note',
  });
  expect(existsSync(join(dir, 'victim'))).toBe(false);
  const { address } = JSON.parse(readFileSync(join(root, 'znw-demo.broker.json'), 'utf8')) as { address: string };
  // The mask drops the file type: a socket's 0o140600 becomes 0o600.
  expect(statSync(address).mode & 0o777).toBe(0o600);
});

test("the command file leaves out the user's name", () => {
  const data = 'C:\\Users\\张三\\AppData\\Roaming\\App';
  const entry = `${data}\\users\\k\\connectors-v2\\bin\\znw-demo.cjs`;
  // `%~dp0` is the folder of the command file, and four steps up from `bin` lead to the data
  // folder, so the user's name doesn't appear. A batch file needs `%%` for a literal percent sign.
  expect(commandFile(`${data}\\runtime\\100%\\node.exe`, entry, win32)).toBe(
    '@echo off\r\n"%~dp0..\\..\\..\\..\\runtime\\100%%\\node.exe" "%~dp0znw-demo.cjs" %*\r\n',
  );
  // No relative path leads to another drive, so the program's path stays absolute.
  expect(commandFile('D:\\node.exe', entry, win32)).toContain('"D:\\node.exe" "%~dp0');
});

test('a wrong token and a closed broker run nothing, and a newer broker keeps its file', async () => {
  const root = temporaryFolder();
  const file = join(root, 'znw-demo.broker.json');
  const onInvoke = vi.fn(echo);
  const older = await start(root, onInvoke);
  const newer = await start(root, onInvoke);
  // Both brokers wrote the same file, and it now holds the newer token, so the older one must
  // leave it in place.
  await older.close();
  const config = readFileSync(file, 'utf8');
  writeFileSync(file, JSON.stringify({ ...(JSON.parse(config) as object), token: 'guess' }));
  await expect(callShim(root)).rejects.toThrow('连接器命令通道已失效');
  // The newer broker deletes the file only if it finds its own token there.
  writeFileSync(file, config);
  await newer.close();
  expect(existsSync(file)).toBe(false);
  await expect(callShim(root)).rejects.toThrow('连接器命令通道不可用');
  expect(onInvoke).not.toHaveBeenCalled();
});

test('killing the shim cancels its call', async () => {
  const root = temporaryFolder();
  let signal: AbortSignal | undefined;
  // Never settles, so the call stays open until it is cancelled.
  await start(root, (...call) => new Promise(() => (signal = call[3])));
  const call = callShim(root);
  // Killing the shim earlier could end it before its request arrives, and no signal would exist to
  // watch.
  await vi.waitUntil(() => signal, 30_000);
  // The shim gets no chance to say goodbye, so the broker has to notice the closed socket.
  call.child.kill('SIGKILL');
  await expect(call).rejects.toThrow();
  await vi.waitUntil(() => signal?.aborted, 30_000);
});
