// Calls the Windows platform's operations under Wine, one by one.
import { existsSync } from 'node:fs';
import { mkdir, readFile, readdir, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type Koffi from 'koffi';
import { expect, test } from 'vitest';
import type { Platform } from '#shell';
import { WindowsPlatform } from './platform/windows-platform.ts';
import { setUpWine, wine } from './set-up.ts';
import { DOCUMENTS } from './wine.ts';

/**
 * A global of the Windows process, so it can be called only inside callbacks given to `evaluate`.
 */
declare const removePath: (path: string) => Promise<void>;

/**
 * One process serves nearly all tests here, and they share its drive and registry. What a test
 * leaves behind is seen by those after it.
 */
let windows: WindowsPlatform;

setUpWine(async () => {
  windows = await WindowsPlatform.start(wine);
  return () => windows.dispose();
});

test('a sealed secret opens again', async () => {
  // The callback runs in the Windows process and can't see this file's variables. Values go in as
  // arguments and come back as results.
  const [sealed, opened] = await windows.evaluate(async (platform, secret) => {
    const text = await platform.protect(secret);
    return [text, await platform.unprotect(text)];
  }, '密码 🔑');
  expect(sealed).not.toContain('密码');
  expect(opened).toBe('密码 🔑');
});

test('the registry keeps a text with any characters, and forgets it', async () => {
  const texts = await windows.evaluate(({ registry }, text) => {
    const key = 'HKCU\\Software\\PelvoDevuTest';
    const read = () => registry!.readText(key, 'name');
    registry!.writeText(key, 'name', text);
    // Listing the names as well shows that the key holds this one value and nothing else.
    const written = [read(), ...registry!.listNames(key)];
    registry!.remove(key, 'name');
    return [...written, read() ?? 'none'];
  }, '林 "晓" ẞ\n2');
  expect(texts).toEqual(['林 "晓" ẞ\n2', 'name', 'none']);
});

test('ends a process with its descendants, also after it has exited, and nothing else', async () => {
  const alive = await windows.evaluate(async (platform) => {
    const { spawn } = process.getBuiltinModule('child_process');
    const { once } = process.getBuiltinModule('events');
    // Waits for the first output, so the process is surely running when this returns. Each script
    // prints a number: the id of the process it has started, or 1 if there is none.
    const start = async (script: string) => {
      const child = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'ignore'] });
      return { pid: child.pid!, said: Number((await once(child.stdout, 'data'))[0]), exited: once(child, 'exit') };
    };
    const wait = 'setInterval(() => {}, 1000);';
    // Detached and without shared streams, so that the new process outlives the one that started
    // it.
    const startAnother = `const options = { detached: true, stdio: 'ignore' };
      const { pid } = require('child_process').spawn(process.execPath, ['-e', '${wait}'], options);`;
    const bystander = await start(`${wait} console.log(1)`);
    const parent = await start(`${startAnother} ${wait} console.log(pid)`);
    const exited = await start(`${startAnother} console.log(pid); process.exit()`);
    // Its exit must be complete before `killTree` gets its id, as the test is about finding the
    // descendants of a process that is gone.
    await exited.exited;
    // In this order: the parent, its child, the orphan of the exited process and the bystander.
    // All four live before, and only the bystander afterwards.
    const pids = [parent.pid, parent.said, exited.said, bystander.pid];
    const before = pids.map(platform.isAlive);
    for (const pid of [parent.pid, exited.pid]) await platform.killTree(pid);
    const after = pids.map(platform.isAlive);
    await platform.killTree(bystander.pid);
    return [...before, ...after];
  });
  expect(alive).toEqual([true, true, true, true, false, false, false, true]);
});

test('lists processes with their parent, program and command line', async () => {
  const { pid, entry, parent, others } = await windows.evaluate(async (platform) => {
    const { spawn } = process.getBuiltinModule('child_process');
    const { once } = process.getBuiltinModule('events');
    // The last argument has a space and quotes, to show that the command line is reported as
    // Windows holds it, with the quotes escaped.
    const child = spawn(process.execPath, ['-e', 'console.log(1); setInterval(() => {}, 1000)', '名 "a b"']);
    await once(child.stdout, 'data');
    // The capitals show that names are compared without regard to case. A name that matches
    // nothing adds nothing.
    const listed = await platform.listProcesses('NODE.exe', 'none.exe');
    child.kill();
    const found = listed.find((each) => each.pid === child.pid);
    return { pid: process.pid, entry: found, parent: found?.ppid, others: await platform.listProcesses('none.exe') };
  });
  expect(entry).toMatchObject({ exe: 'C:\\node\\node.exe', cmd: expect.stringContaining('"名 \\"a b\\""') });
  expect([parent, others]).toEqual([pid, []]);
});

test('ends what runs from a program that was moved aside', async () => {
  const [report, alive] = await windows.evaluate(async (platform) => {
    const { spawn } = process.getBuiltinModule('child_process');
    const { once } = process.getBuiltinModule('events');
    const { copyFileSync, mkdirSync, renameSync } = process.getBuiltinModule('fs');
    mkdirSync('C:\\installed');
    const children = ['old', 'kept'].map((name) => {
      copyFileSync(process.execPath, `C:\\installed\\${name}.exe`);
      return spawn(`C:\\installed\\${name}.exe`, ['-e', 'console.log(1); setInterval(() => {}, 1000)']);
    });
    await Promise.all(children.map((child) => once(child.stdout, 'data')));
    // Listens before anything is ended, since an exit that came earlier would be missed and the
    // wait below would never finish.
    const ended = once(children[0]!, 'exit');
    // Windows lets a running program be renamed, though not deleted. The process goes on from the
    // moved file.
    renameSync('C:\\installed\\old.exe', 'C:\\installed\\old.exe.deleted');
    // Given in capitals, though the folder was created in small letters. The report names the
    // program by its path from before the move.
    const done = await platform.reapSoftdeleteHolders!('C:\\INSTALLED');
    await ended;
    const kept = platform.isAlive(children[1]!.pid!);
    children[1]!.kill();
    return [done, kept];
  });
  expect(report).toMatch(/^ended pid=\d+ C:\\installed\\old\.exe$/);
  expect(alive).toBe(true);
});

test('a folder is deleted except for what is in use deep inside', async () => {
  const [error, left] = await windows.evaluate(async () => {
    const { spawn } = process.getBuiltinModule('child_process');
    const { once } = process.getBuiltinModule('events');
    const { mkdirSync, readdirSync, writeFileSync } = process.getBuiltinModule('fs');
    mkdirSync('C:\\user\\a\\b\\c\\d', { recursive: true });
    writeFileSync('C:\\user\\a\\b\\text.txt', '');
    // Windows keeps the folder that a process runs in.
    const script = 'console.log(1); setInterval(() => {}, 1000)';
    const holder = spawn(process.execPath, ['-e', script], { cwd: 'C:\\user\\a\\b\\c\\d' });
    await once(holder.stdout, 'data');
    // The error is turned into its code, as the deletion is expected to fail here. It still has to
    // remove what it can: `text.txt` goes, and only the chain of folders down to `d` is left.
    const failure = await removePath('C:\\user').catch((reason: NodeJS.ErrnoException) => reason.code);
    const remaining = readdirSync('C:\\user', { recursive: true });
    holder.kill();
    // The folder stays in use until the process has really gone, so the second deletion waits for
    // that.
    await once(holder, 'exit');
    await removePath('C:\\user');
    return [failure, remaining];
  });
  expect(error).toBe('EBUSY');
  expect(left).toEqual(['a', 'a\\b', 'a\\b\\c', 'a\\b\\c\\d']);
  expect(existsSync(wine.linuxPath('C:\\user'))).toBe(false);
}, 30_000);

test('a deleted file is in the recycle bin, and without one it stays unless the user agrees', async () => {
  const file = wine.linuxPath('C:\\周 报.md');
  await writeFile(file, 'text');
  // The same call goes to two processes: first to a new one that finds no bin, then to the shared
  // one.
  const trash = (platform: Platform) => platform.trash('C:\\周 报.md');
  // Each process looks for the bin once.
  const withoutBin = await WindowsPlatform.start(wine);
  // Nobody can answer the question here.
  await expect(withoutBin.evaluate(trash)).rejects.toThrow('已取消删除');
  withoutBin.dispose();
  expect(existsSync(file)).toBe(true);

  // Wine uses the recycle bin of the Linux desktop.
  const desktop = join(wine.linuxPath('C:\\'), '../../.local/share');
  // Created only after the first process has looked. The shared process must not have deleted
  // anything to the bin in an earlier test, or it would already have settled that there is none.
  await mkdir(desktop, { recursive: true });
  await windows.evaluate(trash);
  expect(existsSync(file)).toBe(false);
  expect(await readdir(join(desktop, 'Trash/files'))).toEqual(['周 报.md']);
});

test('replaces a file, and keeps the old one as a backup', async () => {
  const [contents, failure] = await windows.evaluate(async (platform) => {
    const { readFileSync, writeFileSync } = process.getBuiltinModule('fs');
    const [file, fresh, backup] = ['工资 表', '新', '旧'].map((name) => `C:\\${name}.xlsx`) as [string, string, string];
    writeFileSync(file, 'old');
    writeFileSync(fresh, 'new');
    // `fresh` takes the place of `file`, whose old content moves to `backup`. So `file` reads
    // `new` and `backup` reads `old`.
    await platform.replaceFile!(file, fresh, backup);
    const read = [file, backup].map((path) => readFileSync(path, 'utf8'));
    // Here the file to replace is missing. The error is returned as text, and Windows' code 2
    // stands for a file that wasn't found.
    return [read, await platform.replaceFile!('C:\\missing', file).catch(String)];
  });
  expect(contents).toEqual(['new', 'old']);
  expect(failure).toContain('error 2');
});

test('opens a file with its registered program', async () => {
  const classes = 'HKLM\\Software\\Classes';
  // The registered program writes its argument to a file, which shows from outside which path it
  // was given.
  const write = `require('fs').writeFileSync('C:/opened.txt', process.argv[1])`;
  await wine.run('reg', 'add', `${classes}\\.report`, '/ve', '/d', 'Report', '/f');
  const command = `C:\\node\\node.exe -e "${write}" "%1"`;
  // The ending `.report` leads to the class `Report`, and that to this command. The quotes around
  // `%1` keep a path with a space in one piece.
  await wine.run('reg', 'add', `${classes}\\Report\\shell\\open\\command`, '/ve', '/d', command, '/f');
  await writeFile(wine.linuxPath('C:\\周 报.report'), '');
  await writeFile(wine.linuxPath('C:\\a.unknown'), '');
  await windows.evaluate((platform) => platform.openPath('C:\\周 报.report'));
  const opened = () => readFile(wine.linuxPath('C:\\opened.txt'), 'utf8').catch(() => '');
  // The program runs on its own after `openPath` has returned, so its file is polled and counts as
  // empty until it exists.
  await expect.poll(opened).toBe('C:\\周 报.report');
  await expect(windows.evaluate((platform) => platform.openPath('C:\\a.unknown'))).rejects.toThrow('无法打开');
});

test('starts an installer and an elevated program, and reports why one fails', async () => {
  const [pid, succeeded, failed, missing] = await windows.evaluate(async (platform) => {
    const launch = { installDir: 'C:\\a b', kind: 'full' } as const;
    // Node's program plays the installer. `runElevated` tells success by the exit code:
    // `--version` gives true, and an option that Node rejects gives false. A missing program makes
    // `launchInstaller` fail with code 2.
    return [
      await platform.launchInstaller({ ...launch, path: 'C:\\node\\node.exe' }),
      await platform.runElevated!('C:\\node\\node.exe', '--version'),
      await platform.runElevated!('C:\\node\\node.exe', '--unknown-option'),
      await platform.launchInstaller({ ...launch, path: 'C:\\missing.exe' }).catch(String),
    ];
  });
  expect([typeof pid, succeeded, failed]).toEqual(['number', true, false]);
  expect(missing).toContain('INSTALL_LAUNCH_ERROR:{"code":2,');
});

test('writes text to the clipboard', async () => {
  const text = await windows.evaluate(async (platform) => {
    const { createRequire } = process.getBuiltinModule('module');
    const koffi = createRequire('C:\\platform\\')('koffi') as typeof Koffi;
    const user32 = koffi.load('user32.dll');
    const lock = koffi.load('kernel32.dll').func('void *GlobalLock(intptr_t memory)');
    // Written before the clipboard is opened below, because only one window can have it open at a
    // time.
    await platform.writeClipboardText('密码 🔑');
    user32.func('int OpenClipboard(intptr_t window)')(0);
    // The clipboard gives a memory handle, which `GlobalLock` turns into an address. The length -1
    // reads up to the closing zero. This must happen before the clipboard is closed, as the memory
    // isn't ours.
    const written = koffi.decode(lock(user32.func('intptr_t GetClipboardData(uint32_t format)')(13)), 'char16_t', -1);
    user32.func('int CloseClipboard()')();
    return written as string;
  });
  expect(text).toBe('密码 🔑');
});

test("a download gets the mark that Office's protection looks for", async () => {
  const [before, mark, after] = await windows.evaluate(async (platform) => {
    const { readFileSync, writeFileSync } = process.getBuiltinModule('fs');
    writeFileSync('C:\\报价.xlsm', '');
    // Checked before the mark is set and then negated, so `true` means that a new file isn't taken
    // for a download.
    const isOwn = !(await platform.isFromWeb!('C:\\报价.xlsm'));
    await platform.markFromWeb!('C:\\报价.xlsm');
    // The mark is in a second stream of the file, named after the colon. The file's own content
    // stays empty.
    const written = readFileSync('C:\\报价.xlsm:Zone.Identifier', 'utf8');
    return [isOwn, written, await platform.isFromWeb!('C:\\报价.xlsm')];
  });
  expect([before, mark, after]).toEqual([true, '[ZoneTransfer]\r\nZoneId=3\r\n', true]);
});

test('a folder on a server has a drive while a terminal works in it', async () => {
  await writeFile(wine.linuxPath(`${DOCUMENTS}\\budget.txt`), '');
  // Wine knows the new drive, but finds its files only through a link.
  await symlink(wine.linuxPath(DOCUMENTS), wine.linuxPath('Y:'));
  const found = await windows.evaluate(async ({ terminal }, folder) => {
    const { spawnSync } = process.getBuiltinModule('child_process');
    const { program } = terminal.resolveWorkspaceShell();
    const mounted = await terminal.mountFolder!(folder);
    // Runs the shell with the drive as its working folder, as a terminal would. `dir /b` prints
    // bare names, so the output is just `budget.txt`.
    const list = () => spawnSync(program, ['/c', 'dir /b'], { cwd: mounted!.path, encoding: 'utf8' }).stdout;
    const names = [mounted!.path, list().trim()];
    mounted!.release();
    // Getting `Y:` a second time shows that `release` has freed the letter.
    const again = await terminal.mountFolder!(folder);
    again!.release();
    // A local folder needs no drive, so nothing is mounted, and `none` makes that visible in the
    // result.
    return [...names, again!.path, (await terminal.mountFolder!('C:\\node')) ?? 'none'];
  }, DOCUMENTS);
  expect(found).toEqual(['Y:\\', 'budget.txt', 'Y:\\', 'none']);
  // Without the link, the files of the new drive can't be found. `mountFolder` then gives nothing,
  // rather than a drive that doesn't work.
  await rm(wine.linuxPath('Y:'));
  expect((await windows.evaluate(({ terminal }, folder) => terminal.mountFolder!(folder), DOCUMENTS)) ?? 'none').toBe(
    'none',
  );
});

test('lists the drives, and keeps the computer awake until told otherwise', async () => {
  const drives = await windows.evaluate(async (platform) => {
    const active = new AbortController();
    // Resolves while the signal is still active, so the wait ends before the abort that lets the
    // computer sleep again.
    await platform.preventSleep(active.signal);
    active.abort();
    return platform.listDrives();
  });
  expect(drives).toContain('C:\\');
  // Checks a letter without a drive too, as a list of all letters would also contain `C:\`.
  expect(drives).not.toContain('B:\\');
});
