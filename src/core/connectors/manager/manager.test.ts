/*
 * Drives the whole connector manager through its public methods, against real folders and mostly
 * real child processes. The fixture's `install` offers a signed package and installs it, `call`
 * runs a command as the agent would, and `entry` reads the registry. The first part covers
 * command-line connectors, updates, damage and the directory; the last group covers MCP connectors
 * with a fake driver. Tests that need a precise moment hold a program, download or driver open,
 * and go on once a file or a recorded call shows that it was reached.
 */
import { execFile, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { ToolError } from '#core/base';
import { type ConnectorSource, packConnector } from '../../../../dev/connectors/pack.ts';
import { NOTES, TEXT_TOOLS, UNITS } from '../../../../dev/connectors/samples.ts';
import { type SigningKey, createSigningKey } from '../../../../dev/connectors/signing-key.ts';
import { ConnectorMcpError, type McpDriver, type McpDriverOptions, type McpOAuthState } from '../collaborators.ts';
import { loadDirectory } from '../directory-handler.ts';
import type { PackageDownloader } from '../store/download.ts';
import { release, setUpManager } from '../testing/fixture.ts';
import type { ConnectorManagerOptions } from './options.ts';

/** Its sign-in announces a page, and waits until the file "go" appears in its home folder. */
const PROGRAM = `const fs = require('fs'), home = (name) => require('path').join(process.env.DEVU_CONNECTOR_PROFILE, name);
const command = process.argv[2];
if (command === 'status') console.log(JSON.stringify({ protocolVersion: 1, authenticated: fs.existsSync(home('in')) }));
if (command === 'hang') fs.writeFileSync(home('hanging'), ''), setInterval(() => {}, 1000);
if (command === 'login') {
  const { key } = JSON.parse(fs.readFileSync(0, 'utf8'));
  if (key === 'wrong-secret') console.error(JSON.stringify({ error: 'INVALID_CREDENTIAL', key })), process.exit(1);
  console.log('DEVU_AUTH_URL https://login.example.com/start');
  setInterval(() => {
    if (key === 'wait' && !fs.existsSync(home('go'))) return;
    fs.writeFileSync(home('in'), JSON.stringify([process.argv, process.env]));
    process.stdout.write('{"warning":"PARTIAL_AUTHORIZATION"}', () => process.exit());
  }, 10);
}`;
/**
 * Replaces the sample's program with the one above. `credentialInput` matches how that program
 * reads its key, as JSON from stdin.
 */
const MAIL: ConnectorSource = {
  ...TEXT_TOOLS,
  id: 'mail',
  auth: { mode: 'driver-managed', fields: [{ name: 'key', label: '密钥', type: 'password', required: true }] },
  config: {
    runtime: { kind: 'node', entry: 'tool.cjs' },
    lifecycle: { login: ['login'], status: ['status'], logout: ['logout'] },
    authorizationDomains: ['example.com'],
    credentialInput: 'stdin-json',
  },
  files: { 'tool.cjs': PROGRAM },
};
const key = (value: string) => JSON.stringify({ key: value });
const commandsIn = (base: string) => JSON.parse(readFileSync(join(base, 'bin/cli-names.json'), 'utf8')) as string[];
/**
 * Child processes need time to start, so the limit is generous. The wait ends as soon as the
 * condition holds.
 */
const until = (condition: () => unknown) => vi.waitUntil(condition, 30_000);

/**
 * Latin-1 maps every byte to one character, so binary files can be searched for a secret as well.
 */
function everythingIn(folder: string): string {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'latin1')).join();
}

test('a command-line connector is signed in, switched off, and unbound in the middle of a call', async () => {
  const { manager, install, call, skills, base, opened, logged, dir } = setUpManager();
  expect(await install(MAIL)).toMatchObject({ bound: false, health: 'auth-required' });
  expect(await manager.definitions()).toContainEqual(
    expect.objectContaining({ skillName: 'znw-mail', installationSource: 'package' }),
  );
  // The package declares only the field "key", so an unknown one is turned down.
  await expect(manager.login('mail', '{"other":"x"}')).rejects.toThrow('连接器授权字段不符合已验证的配置');
  // The program prints the key along with its error. The message may show the code, and the check
  // of the log below makes sure that the key went no further.
  await expect(manager.login('mail', key('wrong-secret'))).rejects.toThrow(/^凭据无效.*（INVALID_CREDENTIAL）$/);
  expect(skills()).toEqual({});

  // The warning comes from PARTIAL_AUTHORIZATION, which the program prints just before it exits.
  expect(await manager.login('mail', key('right-secret'))).toMatchObject({
    bound: true,
    warning: expect.stringContaining('部分权限'),
  });
  // One successful sign-in has three effects: the announced page was opened, the skill was
  // installed, and the command was listed.
  expect([opened, skills(), commandsIn(base)]).toEqual([
    ['https://login.example.com/start'],
    { 'connector-mail-usage': '1.0.0' },
    ['znw-mail'],
  ]);
  // The program has saved its arguments and environment in its profile.
  expect(everythingIn(dir) + logged.join()).not.toContain('right-secret');
  expect(logged.join()).not.toContain('wrong-secret');

  await manager.setEnabled('mail', false);
  // The program would still report that it is signed in, but a resync must not switch a disabled
  // connector back on.
  await manager.resyncSkills();
  expect(commandsIn(base)).toEqual([]);
  await expect(call('mail', 'status')).rejects.toThrow('连接器尚未连接或已禁用');
  await manager.setEnabled('mail', true);
  expect(Object.keys(skills())).toHaveLength(1);

  // The handler is attached at once, because the call fails later, while the test is waiting for
  // something else.
  const hanging = call('mail', 'hang').catch((error: unknown) => error);
  // The file proves that the program is running, so the next steps really meet a call in progress.
  await until(() => existsSync(join(base, 'profiles/mail/hanging')));
  await expect(manager.login('mail', key('x'))).rejects.toThrow('连接器命令正在执行，请稍后重新授权');
  // Not awaited yet, so the install on the next line arrives while the unbind is under way.
  const unbinding = manager.unbind('mail');
  await expect(manager.install('mail')).rejects.toThrow('连接器正在断开，请稍后重试');
  expect(await unbinding).toMatchObject({ installed: true, bound: false, health: 'auth-required' });
  expect(await unbinding).not.toHaveProperty('warning');
  // The unbind ended the program, and the caller learns of it through an error code instead of
  // waiting forever.
  expect(await hanging).toMatchObject({ code: 'PROCESS_ABORTED' });
  expect([skills(), commandsIn(base), readdirSync(join(base, 'profiles'))]).toEqual([{}, [], []]);
});

test("a command-line connector doesn't run while there are limits that its program wouldn't keep", async () => {
  // Stands for a sandbox that applies to the agent. Installing is still possible; the refusal
  // comes when the command is called.
  const limits = {
    requireHost: async () => undefined,
    requireNoLimits: () => Promise.reject(new ToolError(403, 'REFUSED_BY_SANDBOX', '限制')),
  };
  const { install, call } = setUpManager({ limits });
  await install(TEXT_TOOLS);
  await expect(call('text-tools', 'count', '春眠')).rejects.toMatchObject({ code: 'REFUSED_BY_SANDBOX' });
});

test("a call shows that the program's sign-in has run out, but a missing permission doesn't end it", async () => {
  const { manager, install, call, base } = setUpManager();
  // "send" always claims that a sign-in is needed, whether or not the file "in" exists. "renew"
  // creates that file without going through the manager's login.
  const commands = `
if (command === 'send') console.error('{"error":"AUTH_REQUIRED"}'), process.exit(1);
if (command === 'renew') fs.writeFileSync(home('in'), '');`;
  const files = { 'tool.cjs': `${PROGRAM}${commands}` };
  await install({ ...MAIL, files });
  await manager.login('mail', key('x'));
  // The file "in" still exists, so the program's status contradicts the error, and the connector
  // stays bound.
  await call('mail', 'send');
  expect(await manager.list()).toMatchObject([{ bound: true }]);
  // Now the status agrees with the error, and the next "send" ends the binding.
  rmSync(join(base, 'profiles/mail/in'));
  expect(await call('mail', 'send')).toMatchObject({ exitCode: 1 });
  // The command "status" succeeds as a process even though it answers that nobody is signed in, so
  // commands still run in this state.
  expect(await call('mail', 'status')).toMatchObject({ exitCode: 0 });
  expect(await manager.list()).toMatchObject([{ bound: false, needsNewSignIn: true }]);
  // The window signs in only if the install before it says that this is needed. It may bring an update.
  expect(await install({ ...MAIL, files }, 2)).toMatchObject({ packageVersion: '2.0.0', bound: false });
  // Going back a version doesn't restore a sign-in that has run out.
  expect(await manager.rollback('mail')).toMatchObject({ packageVersion: '1.0.0', bound: false });
  expect(await manager.login('mail', key('x'))).toMatchObject({ bound: true });

  rmSync(join(base, 'profiles/mail/in'));
  await call('mail', 'send');
  // The agent may know the program's own command for a new sign-in.
  await call('mail', 'renew');
  // The manager noticed the renewed sign-in after the command, without a login of its own.
  expect(await manager.list()).toMatchObject([{ bound: true, health: 'ready' }]);

  rmSync(join(base, 'profiles/mail/in'));
  await call('mail', 'send');
  // Some services refuse a sign-in only for a while.
  writeFileSync(join(base, 'profiles/mail/in'), '');
  // No command runs here, so it is the resync that has to ask the program again.
  await manager.resyncSkills();
  expect(await manager.list()).toMatchObject([{ bound: true, health: 'ready' }]);
});

test('a call says so if its output was cut', async () => {
  const { install, call } = setUpManager();
  // Each line takes 7 bytes in UTF-8, three for each Chinese character and one for the line break.
  // So 1000 lines make about 7 KB, and 200000 about 1.4 MB, which is more than is kept.
  const print = 'console.log("一行\\n".repeat(Number(process.argv[2])))';
  await install({ ...TEXT_TOOLS, files: { 'tool.cjs': print } });
  expect(await call('text-tools', '1000')).toMatchObject({ exitCode: 0, stderr: '' });
  expect(await call('text-tools', '200000')).toMatchObject({ stderr: expect.stringContaining('结果不完整') });
});

test('an unbind says so if the vendor has not confirmed the sign-out', async () => {
  const { manager, install, entry, base } = setUpManager();
  // The added line runs first, so the program exits with an error on "logout" and behaves as
  // before on other commands.
  const files = { 'tool.cjs': `if (process.argv[2] === 'logout') process.exit(1);\n${PROGRAM}` };
  await install({ ...MAIL, files });
  await manager.login('mail', key('x'));
  // The connector is unbound here in spite of the failed sign-out. Only the warning tells the user
  // that the vendor may still hold the session.
  const unconfirmed = { bound: false, warning: expect.stringContaining('没有确认') };
  expect(await manager.unbind('mail')).toMatchObject(unconfirmed);

  // A program that was changed on disk is not run.
  await manager.login('mail', key('x'));
  // One added space is enough to change the file's content. The sign-out is skipped, with the same
  // result as one that failed.
  appendFileSync(join(base, 'packages', entry('mail')!.directory, 'tool.cjs'), ' ');
  expect(await manager.unbind('mail')).toMatchObject(unconfirmed);
});

test('an unbind that a sign-out interrupts still deletes the credentials', async () => {
  // The answer to every command but "logout", so the connector signs in without a real process.
  const signedIn = { exitCode: 0, signal: null, stdout: '{"protocolVersion":1,"authenticated":true}', stderr: '' };
  const isLoggingOut = vi.fn();
  const { manager, install, base } = setUpManager({
    async processRunner({ args, signal }) {
      if (args.at(-1) !== 'logout') return { ...signedIn, outputTruncated: false };
      isLoggingOut();
      // The sign-out never finishes by itself. It ends only when its signal is aborted, which
      // leaves the unbind halfway.
      return new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason)));
    },
  });
  await install(MAIL);
  await manager.login('mail', key('x'));
  const unbinding = manager.unbind('mail').catch((error: Error) => error.message);
  await until(() => isLoggingOut.mock.calls.length);
  manager.invalidateSession();
  // The caller is told that the session has ended, not that the unbind succeeded, yet the profile
  // is gone by then.
  expect(await unbinding).toBe('登录会话已结束，请重新操作');
  expect(readdirSync(join(base, 'profiles'))).toEqual([]);
});

test('a publisher is trusted once its key is in the resources, as the README shows', async () => {
  // Takes the first JSON block of the README. The flag `s` lets the dot match line breaks, so the
  // block may span several lines.
  const [, example = ''] = /```json\n(.*?)```/s.exec(readFileSync('README.md', 'utf8')) ?? [];
  const [{ keyId, publisher, idPatterns }] = JSON.parse(example) as [SigningKey['trusted']];
  // The example supplies the names and patterns, but the key pair is new, since signing needs the
  // private half.
  const signer = createSigningKey({ keyId, publisher, idPatterns });
  // Without keys from the fixture, the manager has to read the file in the resources folder.
  const { manager, offer, dir } = setUpManager({ trustKeys: undefined });
  // Windows editors begin a file with a byte-order mark.
  const trust = (keys: object[]) =>
    writeFileSync(join(dir, 'connector-host/trusted-keys.json'), `\uFEFF${JSON.stringify(keys)}`);
  mkdirSync(join(dir, 'connector-host'));
  trust([]);
  offer('acme-tools', packConnector({ ...TEXT_TOOLS, id: 'acme-tools', manifest: { publisher } }, signer));
  await expect(manager.install('acme-tools')).rejects.toThrow('连接器发布密钥未知');
  // The same manager accepts the package now, so a new key takes effect without a restart.
  trust([signer.trusted]);
  expect(await manager.install('acme-tools')).toMatchObject({ bound: true });
});

test('connectors that are connected at the same time all stay', async () => {
  const { manager, install, base, opened } = setUpManager();
  await install(MAIL);
  // The value "wait" makes the program hold its sign-in open until the file "go" exists.
  const waiting = manager.login('mail', key('wait'));
  await until(() => opened.length);
  // The running sign-in blocks other operations on this connector, but not those on the connectors
  // below.
  await expect(manager.install('mail')).rejects.toThrow('该连接器正在处理中');
  // "constructor" is the name of a property that every plain object inherits, so a careless lookup
  // would find it before it is installed.
  await Promise.all(['a', 'b', 'constructor'].map((id) => install({ ...TEXT_TOOLS, id })));
  writeFileSync(join(base, 'profiles/mail/go'), '');
  await waiting;
  // The sign-in began before the other three were installed and finished after them. Had it
  // written back an old copy of the registry, they would be missing.
  expect(commandsIn(base).toSorted()).toEqual(['znw-a', 'znw-b', 'znw-constructor', 'znw-mail']);
});

test('two packages download at a time, and a cancel or the end of the session writes nothing', async () => {
  // Keeps each download's `resolve`, so the test decides when a package arrives. Its keys also
  // show which downloads have begun, and in which order.
  const downloads = new Map<string, (pack: Buffer) => void>();
  const { manager, offer, entry } = setUpManager({
    downloadPackage: (_url, _signal, id) => new Promise((resolve) => downloads.set(id, resolve)),
  });
  const ids = ['a', 'b', 'c', 'd'];
  // The offered bytes don't matter, because the replaced download delivers the real package
  // through `finish`.
  for (const id of ids) offer(id, Buffer.alloc(0));
  const [a, b, c, d] = ids.map((id) => manager.install(id).catch((error: Error) => error.message));
  await until(() => downloads.size === 2);
  await manager.cancel('c');
  // "c" was still in the queue. Its cancel frees no slot, so "d" doesn't start yet.
  expect([await c, downloads.size]).toEqual(['连接器操作已取消', 2]);
  const finish = (id: string) => downloads.get(id)!(release({ ...TEXT_TOOLS, id }));
  finish('a');
  expect(await a).toMatchObject({ bound: true });
  // The slot of "a" went to "d", and "c" was never downloaded.
  expect([...downloads.keys()]).toEqual(['a', 'b', 'd']);

  manager.invalidateSession();
  // Both packages arrive intact, but after the session has ended, so neither may be installed.
  ['b', 'd'].forEach(finish);
  expect(await Promise.all([b, d])).toEqual(Array(2).fill('登录会话已结束，请重新操作'));
  expect(ids.filter(entry)).toEqual(['a']);
});

test('an update keeps the sign-in, a rollback can be undone, and a changed authorization needs an unbind', async () => {
  const { manager, install, offer, skills } = setUpManager();
  await install(MAIL);
  await manager.login('mail', key('x'));
  await expect(manager.rollback('mail')).rejects.toThrow('没有可回退的连接器版本');
  expect(await manager.checkUpdate('mail')).toMatchObject({ warning: '当前已是最新版本' });
  expect(await install(MAIL, 2)).toMatchObject({ packageVersion: '2.0.0', bound: true });
  // The first rollback goes from 2.0.0 to 1.0.0, and the second returns to 2.0.0. The sign-in
  // stays throughout, and the skill follows the version.
  for (const version of ['1.0.0', '2.0.0']) {
    expect(await manager.rollback('mail')).toMatchObject({ packageVersion: version, bound: true });
    expect(skills()).toEqual({ 'connector-mail-usage': version });
  }
  // A different `profileSchema` means that the stored sign-in may not suit the new version, so it
  // has to be removed first.
  offer('mail', release({ ...MAIL, auth: { ...MAIL.auth, profileSchema: '2' } }, 3));
  await expect(manager.checkUpdate('mail')).rejects.toThrow('连接器授权配置版本改变，请先解绑后更新');
  await manager.unbind('mail');
  expect(await manager.install('mail')).toMatchObject({ packageVersion: '3.0.0', bound: false });
});

test('an install does not wait for a running update check', async () => {
  let isSlow = false;
  const downloadPackage = vi.fn<PackageDownloader>(async (_url, signal) => {
    // From here on a download ends only when its signal is aborted.
    if (isSlow) await once(signal, 'abort');
    signal.throwIfAborted();
    return release(MAIL);
  });
  const { manager, offer } = setUpManager({ downloadPackage });
  offer('mail', release(MAIL));
  await manager.install('mail');
  isSlow = true;
  const check = manager.checkUpdate('mail').catch((error: Error) => error.message);
  // The first download belonged to the install, so the second shows that the check is under way.
  await until(() => downloadPackage.mock.calls.length === 2);
  // Downloads are still slow, so this install would hang if it needed one. It finishes with the
  // version that is already there.
  expect(await manager.install('mail')).toMatchObject({ packageVersion: '1.0.0' });
  expect(await check).toBe('连接器操作已取消');
});

test('an update check downloads the same address once a day, and a new one at once', async () => {
  // Only the date is faked. Timers keep running, as the manager and its processes need them.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  let pack = release(MAIL);
  const downloadPackage = vi.fn(async () => pack);
  // Undefined overrides the fixture's interval, so the manager's own one applies.
  const options = { downloadPackage, updateIntervalMs: undefined };
  const { manager, dir } = setUpManager(options);
  const publish = (packUrl: string, target = manager) =>
    target.saveDirectory('scope', { entries: [{ id: 'mail', order: 0, categories: [], packUrl }] });
  publish('https://packs.example/mail?grant=1');
  await manager.install('mail');
  pack = release(MAIL, 2);
  // Only the query differs from the address used for the install, so it counts as the same package
  // and isn't downloaded again, although version 2 is already waiting there.
  publish('https://packs.example/mail?grant=2');
  expect(await manager.checkUpdate('mail')).toMatchObject({ warning: '当前已是最新版本' });
  expect(downloadPackage).toHaveBeenCalledTimes(1);
  // 25 hours later, the daily interval has passed and the address is downloaded again.
  vi.setSystemTime(Date.now() + 25 * 60 * 60 * 1000);
  expect(await manager.checkUpdate('mail')).toMatchObject({ newVersion: '2.0.0' });

  // Also after a restart.
  const { manager: next } = setUpManager(options, dir);
  publish('https://packs.example/mail', next);
  expect(await next.checkUpdate('mail')).toMatchObject({ newVersion: '2.0.0' });
  // The newer version is known from disk: one download for the install, one for the check after a
  // day, and none for the restart.
  expect(downloadPackage).toHaveBeenCalledTimes(2);
  pack = release(MAIL, 3);
  // The path is different this time, so the interval doesn't delay the download.
  publish('https://packs.example/mail-3', next);
  expect(await next.checkUpdate('mail')).toMatchObject({ newVersion: '3.0.0' });
  expect(await next.install('mail')).toMatchObject({ packageVersion: '3.0.0' });
});

test('after a rollback, a signed-out connector signs in to the earlier version', async () => {
  const { manager, install } = setUpManager();
  await install(MAIL);
  // Two versions are installed without a sign-in in between, so the rollback has somewhere to go.
  await install(MAIL, 2);
  expect(await manager.rollback('mail')).toMatchObject({ packageVersion: '1.0.0', bound: false });
  // The version that the user has just left isn't offered again as an update.
  expect((await manager.checkUpdate('mail')).newVersion).toBeUndefined();
  expect(await manager.install('mail')).toMatchObject({ packageVersion: '1.0.0' });
  // Version 3 is newer than the one that was left, so it is installed as usual.
  expect(await install(MAIL, 3)).toMatchObject({ packageVersion: '3.0.0' });
});

test('after a new sign-in, the command of a damaged package reports the damage', async () => {
  const { manager, install, entry, base, dir } = setUpManager();
  const { id } = await install(TEXT_TOOLS);
  appendFileSync(join(base, 'packages', entry(id)!.directory, 'tool.cjs'), ' ');
  // Ending the session drops its broker. The resync has to publish the command again before it can
  // be run, even though the package is damaged.
  manager.invalidateSession();
  await manager.resyncSkills();
  // Runs the shim itself with Node, as the agent's shell would, so the path through the broker is
  // covered too.
  const run = promisify(execFile)(process.execPath, [join(base, `bin/znw-${id}.cjs`), 'count', 'abc'], { cwd: dir });
  await expect(run).rejects.toMatchObject({ stderr: '连接器安装文件完整性校验失败\n' });
});

test('a resync binds a connector whose program is still signed in', async () => {
  const { manager, install, base } = setUpManager();
  await install(MAIL);
  // The file "in" doesn't exist yet, so the program reports no sign-in and the connector isn't
  // listed.
  await manager.resyncSkills();
  expect(commandsIn(base)).toEqual([]);
  // Signs the program in behind the manager's back, as a sign-in from an earlier installation
  // would.
  writeFileSync(join(base, 'profiles/mail/in'), '');
  await manager.resyncSkills();
  expect(commandsIn(base)).toEqual(['znw-mail']);
});

test('an install that waits for a resync can be cancelled', async () => {
  // A run never ends unless it is aborted, which keeps the resync busy for as long as the test
  // needs.
  const processRunner = vi.fn<NonNullable<ConnectorManagerOptions['processRunner']>>(
    ({ signal }) => new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason))),
  );
  const { manager, install } = setUpManager({ processRunner });
  // This install has to finish without running the program, or it would hang here.
  await install(MAIL);
  const resync = manager.resyncSkills();
  await until(() => processRunner.mock.calls.length);
  const waiting = manager.install('mail').catch((error: Error) => error.message);
  // Aborts both the status request of the resync and the install that waits for it.
  await manager.cancel('mail');
  expect(await waiting).toBe('连接器操作已取消');
  // A cancelled check of one connector must not make the whole resync fail.
  await resync;
  expect(await manager.install('mail')).toMatchObject({ installed: true });
});

// The first row changes a file that the package lists, and the second adds one that it doesn't, so
// each fails a different check.
test.each([
  ['tool.cjs', '连接器安装文件完整性校验失败'],
  ['extra.cjs', '连接器安装文件与完整签名清单不一致'],
])('a change of %s after the install is never run, and a new install repairs it', async (file, message) => {
  const { manager, install, call, entry, base } = setUpManager();
  const { id } = await install(TEXT_TOOLS);
  expect(await call(id, 'count', 'abc')).toMatchObject({ exitCode: 0 });
  expect(entry(id)?.health).toBe('ready');
  // Appending also creates the file if it doesn't exist, which is the case for "extra.cjs".
  appendFileSync(join(base, 'packages', entry(id)!.directory, file), ' ');
  await expect(call(id, 'count', 'abc')).rejects.toThrow(message);
  expect(entry(id)).toMatchObject({ bound: false, health: 'error' });
  // The version is the same, so the install must notice the damage instead of keeping what is
  // there.
  expect(await manager.install(id)).toMatchObject({ bound: true });
  expect(await call(id, 'count', 'abc')).toMatchObject({ exitCode: 0 });
});

test('a package whose description was damaged is listed as faulty, and can be unbound and updated', async () => {
  const { manager, install, offer, entry, base, skills } = setUpManager();
  await install(MAIL);
  await manager.login('mail', key('x'));
  // Ends the session before the damage, so the next listing has to read the package anew.
  manager.invalidateSession();
  const damage = () => appendFileSync(join(base, 'packages', entry('mail')!.directory, 'connector.json'), ' ');
  damage();
  // The faulty connector still appears in the list. Leaving it out would give the user no way to
  // repair or remove it.
  expect(await manager.list()).toMatchObject([{ bound: false, health: 'error' }]);
  offer('mail', release(MAIL, 2));
  // Nothing shows any more which service the sign-in was for.
  expect(await manager.install('mail')).toMatchObject({ packageVersion: '2.0.0', bound: false });
  expect(await manager.login('mail', key('x'))).toMatchObject({ bound: true });
  expect([await manager.list(), skills()]).toMatchObject([[{ bound: true }], { 'connector-mail-usage': '2.0.0' }]);
  damage();
  // Unbinding can't rely on the package's description either, and still has to remove the binding
  // and the skill.
  expect(await manager.unbind('mail')).toMatchObject({ bound: false });
  expect(skills()).toEqual({});
});

test.runIf(process.platform !== 'win32')('an unreadable file fails the call but keeps the sign-in', async () => {
  const { install, call, entry, base, dir } = setUpManager();
  const { id } = await install(TEXT_TOOLS);
  // Root can read any file.
  if (process.geteuid!() === 0) {
    execFileSync('chown', ['-R', '65534', dir]);
    // Gives up root's rights for the rest of the test, after the folder has been handed to that
    // user. They are restored even if the test fails.
    process.seteuid!(65_534);
    onTestFinished(() => process.seteuid!(0));
  }
  // The content is unchanged and only the permission is missing, so this isn't treated as damage.
  chmodSync(join(base, 'packages', entry(id)!.directory, 'tool.cjs'), 0);
  await expect(call(id, 'count', 'abc')).rejects.toThrow('没有权限');
  // A damaged file would have ended the binding. An unreadable one may be readable again later.
  expect(entry(id)?.bound).toBe(true);
});

// The first text is cut off in the middle. The second is valid JSON, but its directory leads out
// of the packages folder.
test.each([
  '{"schemaVersion":2,"act',
  JSON.stringify({
    schemaVersion: 2,
    active: { a: { directory: '../x', bound: true, disabled: false, removedSkills: [] } },
  }),
])('a damaged registry is reported and left as it is: %s', async (text) => {
  const { manager, install, base } = setUpManager();
  mkdirSync(base, { recursive: true });
  writeFileSync(join(base, 'registry.json'), text);
  await expect(install(TEXT_TOOLS)).rejects.toThrow('连接器安装记录损坏，无法安全加载');
  // Must not throw, and must not replace the file with an empty registry either.
  await manager.resyncSkills();
  expect(readFileSync(join(base, 'registry.json'), 'utf8')).toBe(text);
});

test.each([
  [
    'the last directory is used if the cloud fails',
    ['s', 's'],
    { scope: 's', result: { kind: 'outdated', directory: { entries: [] } } },
  ],
  ['but not for another access zone', ['s', 'other'], '网络不可用'],
])('%s', async (_title, scopes, expected) => {
  const manager = { sessionEpoch: 0, restoreDirectory: () => ({ entries: [] }), saveDirectory: vi.fn() };
  // The failing query forces a choice between the saved directory and the error.
  const query = () => Promise.reject(new Error('网络不可用'));
  // Each reading of the scope takes the next value from the row. In the second row it changes from
  // "s" to "other" during the query, so the saved directory no longer applies.
  const loading = loadDirectory({ manager, log: { info() {}, warn() {} }, scope: () => scopes.shift()!, query });
  expect(await loading.catch((error: Error) => error.message)).toEqual(expected);
  // A directory that was only restored isn't saved again, as it would then look fresh.
  expect(manager.saveDirectory).not.toHaveBeenCalled();
});

test('a directory that arrives after the session has ended is not used', async () => {
  const { manager } = setUpManager();
  const save = vi.spyOn(manager, 'saveDirectory');
  const query = async () => {
    // The answer is valid, but the session ends before it can be delivered.
    manager.invalidateSession();
    return { scope: 's', result: { kind: 'success' as const, directory: { entries: [] } } };
  };
  const loading = loadDirectory({ manager, log: { info() {}, warn() {} }, scope: () => 's', query });
  await expect(loading).rejects.toThrow('连接器目录查询期间登录会话已结束');
  expect(save).not.toHaveBeenCalled();
});

describe('an MCP connector', () => {
  const token = (value: string) => JSON.stringify({ token: value });

  function setUpServer(managerOptions?: Partial<ConnectorManagerOptions>) {
    // Records every driver that the manager creates, in order, so tests can look at its options
    // and see whether it was closed.
    const drivers: { options: McpDriverOptions; isClosed: boolean }[] = [];
    const callTool = vi.fn<McpDriver['callTool']>(async () => ({ content: [] }));
    const createMcpDriver = (options: McpDriverOptions): McpDriver => {
      const state = { options, isClosed: false };
      drivers.push(state);
      return {
        async connect() {
          // Plays a server that refuses one particular token. The secret is fetched through
          // `resolveSecret`, just as a real driver would do it.
          if ((await options.resolveSecret!('token')) === 'bad') throw new ConnectorMcpError('拒绝', 'AUTH_REQUIRED');
        },
        listTools: async () => [],
        callTool,
        disconnect: async () => void (state.isClosed = true),
      };
    };
    return { ...setUpManager({ createMcpDriver, ...managerOptions }), drivers, callTool };
  }

  test('stores its token encrypted, keeps it through a failed sign-in, and deletes it on unbind', async () => {
    const { manager, install, base, dir, logged, drivers } = setUpServer();
    const file = join(base, 'profiles/units/secrets.bin');
    await install(UNITS);
    await expect(manager.login('units', token('bad'))).rejects.toThrow('拒绝');
    // The first sign-in failed, so there was no earlier token to keep, and none may be left
    // behind.
    expect(existsSync(file)).toBe(false);
    await manager.login('units', token('very-secret'));
    // The header holds a reference and a prefix, not the token. The driver resolves it when it
    // connects.
    expect(drivers.at(-1)?.options.headers).toEqual({ Authorization: { secretRef: 'token', prefix: 'Bearer ' } });
    expect(everythingIn(dir) + logged.join()).not.toContain('very-secret');
    const bytes = readFileSync(file);
    await expect(manager.login('units', token('bad'))).rejects.toThrow('拒绝');
    // A failed attempt leaves the earlier token exactly as it was, down to the byte.
    expect(readFileSync(file)).toEqual(bytes);

    // A second connector gets the stored bytes of the first. They can't be used there, because a
    // stored secret belongs to the connector it was saved for.
    await install({ ...UNITS, id: 'thief' });
    await manager.login('thief', token('own'));
    writeFileSync(join(base, 'profiles/thief/secrets.bin'), bytes);
    await expect(drivers.at(-1)!.options.resolveSecret!('token')).rejects.toThrow('连接器凭证损坏或账号不匹配');
    await manager.unbind('units');
    expect(existsSync(file)).toBe(false);
  });

  // Only 401 says that the token is no longer accepted, so it ends the binding. With 403 and 500 a
  // new sign-in wouldn't help, and the token is kept.
  test.each([
    [401, '失败', { bound: false, health: 'auth-required', needsNewSignIn: true }],
    [403, 'ACCESS_DENIED（HTTP 403）', { bound: true, health: 'error', needsNewSignIn: false }],
    [500, '失败', { bound: true, health: 'error', needsNewSignIn: false }],
  ])('records the status %i', async (status, message, state) => {
    const { manager, install, call, callTool } = setUpServer();
    await install(UNITS);
    expect(await manager.list()).toMatchObject([{ bound: false, needsNewSignIn: false }]);
    await manager.login('units', token('t'));
    // Set after the login, so the sign-in succeeds and the tool call is the first thing to fail.
    callTool.mockRejectedValue(new ConnectorMcpError('失败', 'MCP_HTTP_ERROR', { status }));
    // An array is valid JSON but not an object. The message shows that it was turned down before
    // the driver was called.
    await expect(call('units', 'call', 'x', '[]')).rejects.toThrow('工具参数必须是 JSON 对象');
    await expect(call('units', 'call', 'x', '{}')).rejects.toThrow(message);
    expect(await manager.list()).toMatchObject([state]);
    // An unbind also clears the note that a new sign-in is needed, since the user has chosen to
    // leave.
    await manager.unbind('units');
    expect(await manager.list()).toMatchObject([{ bound: false, needsNewSignIn: false }]);
  });

  test('keeps the driver of a running call through an update, and disconnects an idle one', async () => {
    const { manager, install, call, callTool, drivers } = setUpServer({ mcpIdleTimeoutMs: 1 });
    await install(UNITS);
    await manager.login('units', token('t'));
    // The driver from the sign-in is closed after 1 ms without work, so the call below has to
    // create a second one.
    await until(() => drivers[0]!.isClosed);
    let finish!: (result: object) => void;
    callTool.mockImplementation(() => new Promise((resolve) => (finish = resolve)));
    const running = call('units', 'call', 'x', '{}');
    // `finish` is set once the tool has been called, so the update is sure to meet a running call.
    await until(() => finish);
    await install(UNITS, 2);
    // The running call still needs the old version's driver, so the update leaves it open.
    expect(drivers[1]!.isClosed).toBe(false);
    finish({ isError: true });
    // A tool's own failure isn't an exception. The result is printed as usual, and `isError`
    // becomes exit code 1.
    expect(await running).toEqual({ stdout: '{"isError":true}', stderr: '', exitCode: 1 });
    // With its last call done, the driver of the replaced version is closed at once.
    expect(drivers[1]!.isClosed).toBe(true);
    // The stored token was given for the old address, so it must not be sent to a new one without
    // a fresh sign-in.
    await expect(
      install({ ...UNITS, config: { ...UNITS.config, url: 'https://other.example.com/' } }, 3),
    ).rejects.toThrow('连接器服务或授权配置改变，请先解绑后更新');
  });

  test('cannot bring its secrets back with a token that arrives after the unbind', async () => {
    const { manager, install, base, drivers } = setUpServer();
    await install(NOTES);
    await manager.login('notes');
    // The driver keeps this store for as long as it lives, so a token refresh may still try to
    // save after the unbind.
    const { store } = drivers[0]!.options.oauth!;
    const state = { accessToken: 'a' } as McpOAuthState;
    await store.save(state);
    expect(await store.load()).toEqual(state);
    await manager.unbind('notes');
    // Nothing may be written any more: saving would create the profile folder again and leave a
    // token that no connector owns.
    await expect(store.save(state)).rejects.toThrow('连接器正在断开');
    expect(existsSync(join(base, 'profiles/notes'))).toBe(false);
  });
});
