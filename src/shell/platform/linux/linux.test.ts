/*
 * Checks the Linux platform with real processes and files, and with shell scripts that stand in
 * for desktop tools such as `zenity`. The Linux block gives each test a temporary folder, which
 * can serve as data root, as the place of the fake programs and as the place where they record
 * their arguments. `open` keeps that folder on PATH until the test finishes, while `withProgram`
 * restores PATH as soon as its callback settles. The tables at the end call functions directly and
 * sit outside the block that needs Linux.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, copyFile, mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { selectDirectory } from './desktop.ts';
import { createLinuxPlatform } from './index.ts';
import { openPresence, retentionPruneCount } from './presence.ts';
import { proxyFromEnvironment } from './proxy.ts';

describe.runIf(process.platform === 'linux')('Linux platform', () => {
  let dir: string;

  beforeEach(async () => {
    dir = await mkdtemp(join(tmpdir(), 'platform-'));
  });

  afterEach(() => rm(dir, { recursive: true }));

  /** With the programs in the test's folder. */
  function open() {
    // The stub has to outlast this call, because the presence runs its programs later, when a test
    // calls its methods.
    vi.stubEnv('PATH', `${dir}:${process.env.PATH}`);
    onTestFinished(() => void vi.unstubAllEnvs());
    const none = () => {};
    const texts = { name: 'Pelvo', appId: '', activatorId: '', iconPath: '', dataDir: dir, launch: [], trayMenu: [] };
    return openPresence({ ...texts, log: { warn: none }, onTrayClick: none, onNotificationClick: none });
  }

  test('killTree kills all descendants, including orphans', async () => {
    const platform = createLinuxPlatform(dir, process.env);
    // The inner shell exits at once and orphans its child; another child ignores signals.
    const script = `sh -c 'sleep 300 & echo $!'; (trap '' TERM INT; sleep 300) & echo $!; echo $$; wait`;
    // The shell must lead its own process group if the platform says that children do, since
    // `killTree` belongs to the same contract.
    const child = spawn('sh', ['-c', script], { detached: platform.childrenLeadGroups });
    let output = '';
    // Output may arrive in chunks of any size. Three lines that each end in a newline split into
    // four parts, so the loop ends once all three process IDs are complete.
    while (output.split('\n').length < 4) output += String((await once(child.stdout, 'data'))[0]);
    const pids = output.trim().split('\n').map(Number);
    expect(pids.map(platform.isAlive)).toEqual([true, true, true]);

    await platform.killTree(child.pid!);
    expect(pids.map(platform.isAlive)).toEqual([false, false, false]);
    // Killing a tree that is already gone must not fail, and neither must 0, which to the system's
    // `kill` would mean the caller's own process group.
    await platform.killTree(child.pid!);
    await platform.killTree(0);
  });

  test('GNOME asks before it ends the session until the changes are saved', async () => {
    const asked = join(dir, 'asked');
    // The script's `cat` holds it open until its input ends, and only then is the record removed.
    // The file therefore exists while the request is held, and its disappearance shows that the
    // script ran to its end.
    const script = `#!/bin/sh\necho "$@" > ${asked}\ncat\nrm ${asked}\n`;
    await writeFile(join(dir, 'gnome-session-inhibit'), script, { mode: 0o755 });
    const presence = open();
    const question = () => readFile(asked, 'utf8').catch(() => 'none');
    presence.askBeforeShutdown(true);
    await expect.poll(question).toBe('--inhibit=logout --app-id=Pelvo --reason=有没保存的修改 cat\n');
    presence.askBeforeShutdown(false);
    await expect.poll(question).toBe('none');
    presence.dispose();
  });

  test('an old notify-send, which knows no clicks, still shows the notification', async () => {
    const shown = join(dir, 'shown');
    // The fake refuses any call that has an `--action` option and records the others, so the file
    // appears only if the notification is sent again without it.
    const refusal = 'echo "Unknown option --action=default=打开" >&2; exit 1';
    const script = `#!/bin/sh\ncase "$*" in *--action*) ${refusal};; esac\necho "$@" > ${shown}\n`;
    await writeFile(join(dir, 'notify-send'), script, { mode: 0o755 });
    const presence = open();
    presence.notify({ title: '任务已完成', body: '周报', key: 'a' });
    // Only the end is compared, which leaves the other options free. The `--` keeps a title that
    // starts with a dash from being read as an option.
    await expect.poll(() => readFile(shown, 'utf8').catch(() => '')).toMatch(/-- 任务已完成 周报\n$/);
    presence.dispose();
  });

  test('the auto-launch entry preserves its arguments and the chosen browser', async () => {
    const { autoLaunch } = createLinuxPlatform(dir, { ...process.env, ZARN_BROWSER: '/opt/我的 browser' });
    const output = join(dir, 'output');
    // Contains the characters that the quoting must handle (quote, dollar, backtick, backslash and
    // percent) as well as spaces and non-ASCII text.
    const argument = 'a "b" $HOME `id` \\ 100% 中';
    // After `-c` and the script, `sh` assigns the next argument to `$0` and the one after it to
    // `$1`. So `output` is the file to write and `argument` is what gets printed, followed by the
    // browser variable that the entry has to set.
    const launch = ['/bin/sh', '-c', 'printf %s "$1 $ZARN_BROWSER" > "$0"', output, argument];
    const entry = { id: 'pelvo', name: 'Pelvo', launch };
    expect(await autoLaunch.isEnabled(entry)).toBe(false);
    await autoLaunch.setEnabled(entry, true);
    expect(await autoLaunch.isEnabled(entry)).toBe(true);

    const file = join(dir, 'autostart/pelvo.desktop');
    const text = await readFile(file, 'utf8');
    // After unescaping, the quoting rules match the shell's.
    const command = /^Exec=(.*)$/m.exec(text)![1]!.replaceAll('\\\\', '\\').replaceAll('%%', '%');
    await once(spawn('sh', ['-c', command]), 'exit');
    expect(await readFile(output, 'utf8')).toBe(`${argument} /opt/我的 browser`);

    // Imitates a desktop that keeps the file but marks it as disabled, so existence alone must not
    // count as enabled.
    await writeFile(file, `${text}X-GNOME-Autostart-enabled=false\n`);
    expect(await autoLaunch.isEnabled(entry)).toBe(false);
    await autoLaunch.setEnabled(entry, false);
    // The second call finds no file and must still succeed.
    await autoLaunch.setEnabled(entry, false);
    expect(await readdir(join(dir, 'autostart'))).toEqual([]);
  });

  test('lists processes by executable name, and scripts by script name', async () => {
    const platform = createLinuxPlatform(dir, process.env);
    const program = join(dir, 'agent-program');
    const script = join(dir, 'agent-script');
    await copyFile('/bin/sh', program);
    // The kernel runs a script through the interpreter in its first line, so this process's
    // executable is Node and the script's name has to be found elsewhere.
    await writeFile(script, `#!${process.execPath}\nconsole.log(1); setInterval(() => {}, 1000);\n`);
    await chmod(script, 0o755);
    const children = [spawn(program, ['-c', 'echo 1; read answer']), spawn(script, ['x'])];
    // A process that only has the script's path as an argument must not match.
    children.push(spawn('sh', ['-c', 'echo 1; sleep 300; :', script]));
    // The first output proves that a child is already running its program. Listing earlier could
    // catch it before that.
    await Promise.all(children.map((child) => once(child.stdout, 'data')));

    const found = await platform.listProcesses('agent-program', 'agent-script');
    // Processes of the same name from elsewhere are dropped. The third child would show up here if
    // its argument were mistaken for its script.
    expect(found.filter(({ exe }) => dirname(exe) === dir).map(({ pid, ppid, exe }) => ({ pid, ppid, exe }))).toEqual([
      { pid: children[0]!.pid, ppid: process.pid, exe: program },
      { pid: children[1]!.pid, ppid: process.pid, exe: script },
    ]);
    await Promise.all(children.map((child) => platform.killTree(child.pid!)));
  });

  test('a secret decrypts only with the same key and unmodified data', async () => {
    const platform = createLinuxPlatform(dir, process.env);
    const sealed = await Promise.all(['密码', ''].map(platform.protect));
    expect(sealed.join()).not.toContain('密码');
    // A new platform on the same folder has to find the stored key, as after a restart.
    expect(await Promise.all(sealed.map(createLinuxPlatform(dir, process.env).unprotect))).toEqual(['密码', '']);

    const changed = Buffer.from(sealed[0]!, 'base64');
    // Flips one bit of the last byte. The result must be an error, not a slightly different text.
    changed[changed.length - 1]! ^= 1;
    await expect(platform.unprotect(changed.toString('base64'))).rejects.toThrow();
    // Another data root has its own keys folder, so its key can't open this secret.
    await expect(createLinuxPlatform(join(dir, 'other'), process.env).unprotect(sealed[0]!)).rejects.toThrow();
    const [key] = await readdir(join(dir, 'keys'));
    expect((await stat(join(dir, 'keys', key!))).mode & 0o777).toBe(0o600);

    // A corrupt key is replaced so that new secrets can be encrypted.
    await writeFile(join(dir, 'keys', key!), 'half');
    expect(await platform.unprotect(await platform.protect('新的'))).toBe('新的');
    expect(await readdir(join(dir, 'keys'))).toHaveLength(2);
  });

  test('socket paths are private, short and unique per data folder', async () => {
    // More than the 60 characters that `socketPath` accepts, so it uses its folder under `/tmp`.
    // For user 1000 the path then has 19 + 1 + 16 + 5 = 41 characters.
    const env = { XDG_RUNTIME_DIR: join(dir, 'x'.repeat(200)) };
    const paths = ['a', 'b'].flatMap((name) =>
      ['one', 'two'].map((key) => createLinuxPlatform(join(dir, name), env).pipePath(key)),
    );
    expect(new Set(paths).size).toBe(4);
    expect(Math.max(...paths.map((path) => path.length))).toBeLessThan(100);
    expect((await stat(dirname(paths[0]!))).mode & 0o777).toBe(0o700);

    // This path must stay within the 60 characters, or `socketPath` would pass it over and never
    // check its mode.
    const open = join(tmpdir(), `open-${process.pid}`);
    // `socketPath` doesn't change the mode of an existing folder. With the usual umask it finds
    // 0o755, and 0o755 & 0o077 is 0o055, not 0, so it throws.
    await mkdir(join(open, 'pelvodevu'), { recursive: true, mode: 0o755 });
    expect(() => createLinuxPlatform(dir, { XDG_RUNTIME_DIR: open }).pipePath('one')).toThrow('open to other users');
    await rm(open, { recursive: true });
  });

  test.each([
    ['printf "%s\\n" "/home/u/我的 项目"', '/home/u/我的 项目'],
    ['exit 1', null],
  ])('the folder dialog: %s', async (dialog, answer) => {
    await withProgram('zenity', dialog, async () => expect(await selectDirectory('/home')).toBe(answer));
  });

  test('a dialog that fails to open rejects instead of counting as cancelled', async () => {
    // The exit code is the same as for a closed dialog; only the text on stderr tells the two
    // apart.
    await withProgram('zenity', 'echo "cannot open display: " >&2; exit 1', () =>
      expect(selectDirectory()).rejects.toThrow('cannot open display'),
    );
  });

  test('an error that no terminal shows appears on the screen', async () => {
    const { showError } = createLinuxPlatform(dir, process.env);
    // Prints each argument on a line of its own, which shows that the line break and the markup
    // characters arrive unchanged.
    await withProgram('zenity', `printf '%s\\n' "$@" > ${dir}/shown`, () =>
      showError('PelvoDevu', '第一行\n<b> & 第二行'),
    );
    expect(await readFile(join(dir, 'shown'), 'utf8')).toContain('--text=第一行\n<b> & 第二行\n');
  });

  test('the window of a process is activated, and dialogs stay in front of it', async () => {
    const { activateWindow, selectFiles } = createLinuxPlatform(dir, process.env);
    // Imitates the list from `wmctrl -lp`, with window ID, desktop, process ID, host and title.
    // Process 4712 owns the second window.
    const windows = '0x02400003  0 4711   host 设置\\n0x03000001  1 4712   host PelvoDevu';
    const script = `case "$1" in -lp) printf '${windows}\\n';; *) echo "$@" > ${dir}/asked;; esac`;
    await withProgram('wmctrl', script, async () => {
      await activateWindow!(4712);
      expect(await readFile(join(dir, 'asked'), 'utf8')).toBe('-i -a 0x03000001\n');
      // The fake dialog prints the `--attach` option as if it were the chosen file, so the result
      // reveals what was passed. The hexadecimal ID arrives in decimal: 0x03000001 becomes
      // 50331649.
      await withProgram('zenity', 'for each; do case "$each" in --attach=*) echo "$each"; esac; done', async () =>
        expect(await selectFiles('/home', 4712)).toEqual([`--attach=${0x03000001}`]),
      );
    });
  });

  test('opens web URLs and rejects other schemes', async () => {
    const platform = createLinuxPlatform(dir, process.env);
    await withProgram('xdg-open', `echo "$1" > ${dir}/opened`, async () => {
      await platform.openExternal('https://example.com/a b');
      expect(await readFile(join(dir, 'opened'), 'utf8')).toBe('https://example.com/a%20b\n');
      await expect(platform.openExternal('file:///etc/passwd')).rejects.toThrow('file:');
      // Without a check, `xdg-open` would take this for an option.
      await expect(platform.openExternal('--help')).rejects.toThrow('不支持打开该地址');
    });
    await withProgram('xdg-open', 'exit 2', () => expect(platform.openPath('/missing')).rejects.toThrow('无法打开'));
  });

  test('the computer may sleep again after an abort, and an early end of the sleep blocker is an error', async () => {
    const platform = createLinuxPlatform(dir, process.env);
    // The fake writes its file only after its input ends. As the file must exist right after
    // `blocked` resolves, the promise has to wait for the blocker's exit, not just for the abort.
    await withProgram('systemd-inhibit', `cat; echo > ${dir}/released`, async () => {
      const active = new AbortController();
      const blocked = platform.preventSleep(active.signal);
      active.abort();
      await blocked;
      expect(await readdir(dir)).toContain('released');
    });
    // The signal is never aborted here, so the exit can't be taken for a requested release.
    await withProgram('systemd-inhibit', 'exit 3', () =>
      expect(platform.preventSleep(new AbortController().signal)).rejects.toThrow('code 3'),
    );
  });

  /** Puts a fake program first on PATH. */
  async function withProgram(name: string, script: string, run: () => Promise<unknown>) {
    const path = process.env.PATH;
    await writeFile(join(dir, name), `#!/bin/sh\n${script}\n`);
    await chmod(join(dir, name), 0o755);
    // Calls can be nested: the inner one saves the PATH that the outer one set and puts it back.
    process.env.PATH = `${dir}:${path}`;
    try {
      await run();
    } finally {
      // Runs after a failed expectation too, so later tests don't find the fake program.
      process.env.PATH = path;
    }
  }
});

test.each([
  ['https://a.test', 'http://two:2'],
  ['http://a.test', 'http://one:1'],
  ['http://b.near.test', undefined],
  ['http://localhost:80', undefined],
])('the proxy variables route %s through %s', (url, proxy) => {
  const env = { http_proxy: 'one:1', HTTPS_PROXY: 'http://two:2', NO_PROXY: 'other, .near.test' };
  expect(proxyFromEnvironment(url, env)).toBe(proxy);
  // A SOCKS proxy gives the same result as no proxy.
  expect(proxyFromEnvironment(url, { all_proxy: 'socks5://three:3' })).toBeUndefined();
});

// At most 2 entries may stay, none older than 10 seconds, with the oldest first. Ages 3, 2, 1
// exceed the count by one; 11, 1 fit the count, but 11 is too old; 12, 11 are both too old.
test.each([
  { ages: [3, 2, 1], pruned: 1 },
  { ages: [11, 1], pruned: 1 },
  { ages: [12, 11], pruned: 2 },
  { ages: [2, 1], pruned: 0 },
  { ages: [], pruned: 0 },
])('of the notifications aged $ages seconds, prunes $pruned', ({ ages, pruned }) => {
  // Takes 100 as the current time, so an age of 11 becomes the timestamp 89.
  const entries = ages.map((age) => ({ at: 100 - age }));
  expect(retentionPruneCount(entries, 100, 2, 10)).toBe(pruned);
});
