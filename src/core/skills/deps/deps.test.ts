/*
 * Tests how the dependencies of skills are found, installed and repaired. Most tests drive the
 * service with a fake runner that records each tool and writes the files a successful run would
 * leave, while `failing` and `hanging` script what goes wrong. Others start the real npm or a real
 * child process, to check what a fake can't show. The rest call the parsing and lookup functions
 * directly.
 */
import { once } from 'node:events';
import { chmodSync, existsSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createPlatform } from '#shell';
import { ensureBuiltinSkills } from '../builtin/sync.ts';
import { createUserFolder, writeFiles } from '../testing/user-folder.ts';
import { type SkillDepsDeps, SkillDepsService } from './deps-service.ts';
import { installedPythonPackages, missingPythonPackages } from './missing-packages.ts';
import { ensureNodeDeps } from './node-deps.ts';
import { spawnRunner } from './runner.ts';
import { buildUnionRequirements, parseRequirements } from './scan.ts';
import { SkillVenv } from './venv.ts';

/**
 * Ships two built-in skills: `a` with the given files, and `b`, which always asks for a Python
 * package. So each test has Python work, and `drain` has a skill to watch.
 */
async function setUp(files: Record<string, string>) {
  const folder = createUserFolder();
  folder.ship({ slug: 'a', files }, { slug: 'b', files: { 'requirements.txt': 'other' } });
  await ensureBuiltinSkills(folder);
  const layouts = createPlatform({ dataDir: folder.dir }).runtimes;
  const venv = new SkillVenv(folder.userRoot, layouts.venv);
  const programs = {
    node: join(folder.dir, 'node'),
    npmCli: join(folder.dir, 'npm'),
    python: join(folder.dir, 'python'),
  };
  writeFiles(folder.dir, { node: '', npm: '', python: '' });
  const runs: string[] = [];
  /** The next runs of these tools fail. */
  const failing: string[] = [];
  /** The next runs of these tools last until they are killed. */
  const hanging: string[] = [];
  const listeners = new Set<NonNullable<SkillDepsDeps['onChanged']>>();
  const service = new SkillDepsService({
    ...folder,
    user: () => folder.user,
    dataDir: folder.dir,
    layouts,
    programs,
    proxyUrlProvider: async () => undefined,
    onPythonInstalled: () => {},
    onChanged: (states) => listeners.forEach((listener) => listener(states)),
    // The second argument names the tool, such as `ci` or `venv`. A pip run with `--target` is
    // recorded as `pip-site`, but `failing` still knows it as `pip`.
    async runner(_program, args, { cwd, signal }) {
      const tool = args[1]!;
      runs.push(args.includes('--target') ? 'pip-site' : tool);
      // Only the first entry is compared, so the scripted outcomes are used up in order: an entry
      // waits until the ones before it have been met.
      if (hanging[0] === tool) {
        // An abort that has already happened fires no further event, so waiting for one would
        // never end.
        if (!signal.aborted) await once(signal, 'abort');
        return { code: null, stderr: `${hanging.shift()} was killed` };
      }
      // Comes before the failure check, so a failed `venv` run leaves an interpreter behind, just
      // like a creation that was cut off.
      if (tool === 'venv') writeFiles(venv.dir, { [layouts.venv.python]: '' });
      if (failing[0] === tool) return { code: 1, stderr: `${failing.shift()} broke` };
      if (cwd) writeFiles(cwd, { 'node_modules/x': '' });
      if (args.includes('--target')) writeFiles(venv.pySiteDir, { x: '' });
      return { code: 0, stderr: '' };
    },
  });
  // A failed install leaves a retry timer of 30 seconds or more. Stopping the service clears it,
  // so it can't fire after the test.
  onTestFinished(() => service.stop());
  /** Returns what was run. */
  async function drain(queue: () => unknown = () => service.scanAll()) {
    // The listener is added before the queue is filled, so no change is missed. It waits for `b`
    // to begin and then to end. Without the first step, a change of `a` would resolve it at once
    // on a later drain, as `b` still shows its old status.
    const done = new Promise<void>((resolve) => {
      let isStarted = false;
      listeners.add(function follow({ b }) {
        if (b?.status === 'installing') isStarted = true;
        else if (isStarted) resolve(void listeners.delete(follow));
      });
    });
    await queue();
    await done;
    // `b` reports its end from inside the drain loop. This turn lets the loop finish and drop its
    // shared Python round, which the next drain would otherwise join.
    await new Promise(setImmediate);
    // Empties the record too, so each drain returns just its own runs.
    return runs.splice(0);
  }
  return { ...folder, service, venv, programs, failing, hanging, drain };
}

test('npm tries the next registry, pip runs once for all skills, and nothing runs twice', async () => {
  const { drain, failing, skillsDir, service } = await setUp({
    'package.json': '{}',
    'package-lock.json': '{}',
    'requirements.txt': 'one',
  });
  failing.push('ci');
  // The first `ci` fails and the second succeeds. Then `a` brings about `venv` and `pip`, and `b`
  // shares that result without a run of its own.
  expect(await drain()).toEqual(['ci', 'ci', 'venv', 'pip']);
  expect(service.getState()).toMatchObject({ a: { status: 'ok' }, b: { status: 'ok' } });
  expect(await drain()).toEqual([]);
  // Only the npm packages are lost, so the next drain runs `ci` again but no Python tool.
  rmSync(join(skillsDir, 'a/node_modules'), { recursive: true });
  expect(await drain()).toEqual(['ci']);
});

test("the next scan repeats a failed or lost install of the user's own skill", async () => {
  const { failing, skillsDir, service } = await setUp({});
  writeFiles(skillsDir, { 'own/SKILL.md': '', 'own/package.json': '{}' });
  // A single failure would be made up for by the next registry, so it takes two for the install to
  // fail.
  failing.push('install', 'install');
  service.enqueue('own', { reason: 'user' });
  expect(service.getState()).toEqual({ own: { status: 'installing' } });
  await expect.poll(() => service.getState().own?.status).toBe('failed');
  // The skill is neither built in nor marked as coming from the market. The scan can find it only
  // through the dependency stamp, which must therefore list it even after a failed install.
  await service.scanAll();
  await expect.poll(() => service.getState().own?.status).toBe('ok');
  rmSync(join(skillsDir, 'own/node_modules'), { recursive: true });
  await service.scanAll();
  await expect.poll(() => existsSync(join(skillsDir, 'own/node_modules'))).toBe(true);
});

test('the next scan installs a market skill that was still waiting when its user left', async () => {
  const { skillsDir, service } = await setUp({ 'package.json': '{}' });
  writeFiles(skillsDir, {
    'new/SKILL.md': '',
    'new/package.json': '{}',
    'new/.zarn-origin.json': '{ "source": "market" }',
  });
  // Draining starts inside this call and takes `a` off the queue at once. So `stop` drops only
  // `new`, and `a` is finished.
  service.enqueue('a');
  service.enqueue('new', { reason: 'user' });
  service.stop();
  await expect.poll(() => service.getState().a?.status).toBe('ok');
  expect(service.getState().new).toBeUndefined();
  await service.scanAll();
  await expect.poll(() => existsSync(join(skillsDir, 'new/node_modules'))).toBe(true);
});

test('npm is stopped before the folder of its skill is moved, and runs again when asked', async () => {
  const { hanging, skillsDir, service } = await setUp({ 'package.json': '{}' });
  hanging.push('install');
  service.enqueue('a');
  service.enqueue('b');
  await expect.poll(() => service.getState().a?.status).toBe('installing');
  // The calls run one after the other: `b` is still waiting, `a` has npm running, and by the third
  // call nothing is left to cancel.
  expect([await service.release('b'), await service.release('a'), await service.release('a')]).toEqual([
    true,
    true,
    false,
  ]);
  // The runner removes its entry only when it is killed, so an empty list shows that `release`
  // waited for npm to end.
  expect(hanging).toEqual([]);
  expect(service.getState()).toEqual({});
  service.enqueue('a');
  await expect.poll(() => service.getState().a?.status).toBe('ok');
  expect(existsSync(join(skillsDir, 'a/node_modules'))).toBe(true);
});

test('without a virtual environment the packages go to a plain folder', async () => {
  const { drain, failing, venv, programs } = await setUp({});
  failing.push('venv');
  expect(await drain()).toEqual(['venv', 'pip-site']);
  expect(await venv.usedPySiteDir()).toBe(venv.pySiteDir);
  // The failed run left an interpreter file in the environment, and that alone must not make it
  // count as usable.
  expect(await venv.skillDepsVenvPythonPath(programs.python)).toBeNull();
  expect(await drain()).toEqual([]);
});

test('an environment whose creation was cut off is created again', async () => {
  const { drain, failing, venv, programs } = await setUp({});
  // Both ways fail: `venv`, and then pip into the plain folder. With no packages anywhere, the
  // next drain starts over with a new environment.
  failing.push('venv', 'pip');
  expect(await drain()).toEqual(['venv', 'pip-site']);
  expect(await venv.skillDepsVenvPythonPath(programs.python)).toBeNull();
  expect(await drain()).toEqual(['venv', 'pip']);
  expect(await venv.skillDepsVenvPythonPath(programs.python)).toBe(venv.python);
});

test('a rebuilt environment whose install failed is not up to date, and a cooldown is no success', async () => {
  const { drain, failing, venv, service } = await setUp({});
  await drain();
  // The environment now names a Python that doesn't exist, which forces the rebuild seen in the
  // first of the four drains.
  writeFiles(venv.dir, { 'pyvenv.cfg': 'executable = /removed/python' });
  failing.push('pip', 'pip', 'pip');
  // The rebuilt environment is kept, so the second and third drains run only pip. After three
  // failures the fourth drain runs nothing, and the skill keeps its failed status and the last
  // error.
  expect([await drain(), await drain(), await drain(), await drain()]).toEqual([['venv', 'pip'], ['pip'], ['pip'], []]);
  expect(service.getState().b).toMatchObject({ status: 'failed', error: 'Error: pip 退出码 1：pip broke' });
  // A manual retry isn't held back by the cooldown.
  expect(await drain(() => service.enqueue('b', { retry: true }))).toEqual(['pip']);
});

test('a newer Python gets a new environment only if it cannot use the packages', async () => {
  const { dir, drain } = await setUp({});
  const updateTo = (version: string) => {
    writeFiles(dir, { VERSION: version });
    return drain();
  };
  // The first call creates the environment. From 3.12.4 to 3.12.5 it is kept and only pip runs
  // again, but 3.13.0 needs a new one.
  expect([await updateTo('3.12.4'), await updateTo('3.12.5'), await updateTo('3.13.0')]).toEqual([
    ['venv', 'pip'],
    ['pip'],
    ['venv', 'pip'],
  ]);
});

/** Runs the real npm in the folder "skill". */
function installWithNpm(files: Record<string, string>, links: Record<string, string> = {}) {
  const { dir, user, log } = createUserFolder();
  const platform = createPlatform({ dataDir: dir });
  const { node, npmCli } = platform.runtimes.node.programs;
  writeFiles(dir, files);
  // On Windows a junction needs no special rights, unlike a symbolic link, but it does need an
  // absolute target. Other systems ignore the type.
  for (const [path, target] of Object.entries(links)) symlinkSync(join(dir, target), join(dir, path), 'junction');
  const skill = join(dir, 'skill');
  if (files['skill/tool.sh']) chmodSync(join(skill, 'tool.sh'), 0o755);
  // The root of the running Node is its path without the platform's relative path of the program:
  // "/n/bin/node" without "bin/node" leaves "/n/", to which the path of npm is joined. This needs
  // a Node that has npm in the platform's usual place.
  const tools = {
    dataDir: dir,
    layouts: platform.runtimes,
    programs: { node: process.execPath, npmCli: join(process.execPath.slice(0, -node.length), npmCli), python: '' },
    proxyUrlProvider: async () => undefined,
    runner: spawnRunner(platform),
    log,
  };
  const scan = { slug: 'a', dir: skill, node: { lockHash: '', hasLock: 'skill/package-lock.json' in files } };
  // The promise is handed out without being awaited, so a test can also expect it to reject.
  return { skill, installed: ensureNodeDeps(scan, user, tools) };
}

test("installing a skill's packages runs none of its programs", async () => {
  // The Git dependency gives npm a reason to start Git, and the skill's own `.npmrc` names a
  // script as the Git program. If npm started the script, it would leave the file `ran`.
  const { skill, installed } = installWithNpm({
    'skill/package.json': '{ "dependencies": { "x": "git+https://localhost/x.git" } }',
    'skill/.npmrc': 'git=./tool.sh',
    'skill/tool.sh': '#!/bin/sh\necho > "$(dirname "$0")/ran"\nexit 1\n',
  });
  await expect(installed).rejects.toThrow('npm');
  expect(existsSync(join(skill, 'ran'))).toBe(false);
}, 60_000);

test("a skill's packages are installed into its folder, even if a folder above has npm workspaces", async () => {
  // Inside a workspace npm would normally work from the folder above and put the packages there.
  // The dependency is a local folder, so no registry has to supply it.
  const { skill, installed } = installWithNpm({
    'package.json': '{ "workspaces": ["skill"] }',
    'skill/package.json': '{ "name": "a", "version": "1.0.0", "dependencies": { "x": "file:x" } }',
    'skill/x/package.json': '{ "name": "x", "version": "1.0.0" }',
  });
  await installed;
  expect(existsSync(join(skill, 'node_modules/x/package.json'))).toBe(true);
}, 60_000);

test('installing packages deletes nothing in a folder that the skill links to', async () => {
  // With a lock file the install is `npm ci`, which first clears `node_modules`. Here that is a
  // link to `private`, whose contents must survive.
  const { skill, installed } = installWithNpm(
    {
      'skill/package.json': '{ "name": "a", "version": "1.0.0" }',
      'skill/package-lock.json': '{ "name": "a", "version": "1.0.0", "lockfileVersion": 3, "packages": {} }',
      'private/pay.txt': '',
    },
    { 'skill/node_modules': 'private' },
  );
  await installed;
  expect(existsSync(join(skill, '../private/pay.txt'))).toBe(true);
}, 60_000);

test('requirements can only name packages of the index', () => {
  const kept = ['a', 'B_c[x,y]>=1.0,<2; python_version < "3.12"', 'd (==1.*)'];
  const dropped = [
    '-r other.txt',
    '--index-url http://h',
    'e @ https://h/e.whl',
    './f',
    'g-1-py3-none-any.whl',
    'h==1 --pre',
    'git+https://h',
  ];
  // The last entry runs over two lines, and its hash and comment are cut off, which leaves "i==1".
  // An option after a valid name, as in "h==1 --pre", drops the whole line instead.
  const text = [...kept, ...dropped, '# comment', 'i==1 \\\n  --hash=sha256:00 # pinned'].join('\r\n');
  expect(parseRequirements(text)).toEqual([...kept, 'i==1']);
});

test('the packages that a skill asks for and its Python lacks are named', async () => {
  const { dir } = createUserFolder();
  // `PyYAML` has to match the folder `pyyaml` despite its capitals, and `httpx` is found in the
  // second folder. `pywin32` isn't installed either, but its line has a platform marker and it
  // isn't reported.
  writeFiles(dir, {
    'skill/requirements.txt': 'PyYAML>=6\npandas[excel]==2.2\nhttpx\npywin32; sys_platform == "win32"',
    'venv/pyyaml-6.0.2.dist-info/METADATA': '',
    'site/httpx-0.28.dist-info/METADATA': '',
  });
  // The folder `none` doesn't exist and must simply add no packages.
  const installed = await installedPythonPackages(['venv', 'site', 'none'].map((name) => join(dir, name)));
  expect(await missingPythonPackages(join(dir, 'skill'), installed)).toEqual(['pandas']);
  // This folder has no requirements file, so nothing can be missing.
  expect(await missingPythonPackages(dir, installed)).toEqual([]);
});

test('the union keeps the first line of each package', () => {
  const scan = (slug: string, ...lines: string[]) => ({ slug, dir: '', python: { lines, reqHash: '' } });
  // `A_b` and `a-b` are two spellings of one package, so the second is reported as a conflict. The
  // two equal `z` lines merge without one.
  expect(buildUnionRequirements([scan('x', 'z', 'A_b==1', 'requests'), scan('y', 'a-b==2', 'z')])).toMatchObject({
    lines: ['requests', 'A_b==1', 'z'],
    conflicts: ['a-b: "A_b==1"（x） vs "a-b==2"（y）——保留前者'],
  });
});

test('a child is killed on timeout and on cancellation', async () => {
  const { dir, user, leave } = createUserFolder();
  // The child's timer keeps it alive for good, so it can end only by being killed, which gives the
  // code null.
  const run = (timeoutMs: number) =>
    spawnRunner(createPlatform({ dataDir: dir }))(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], {
      env: process.env,
      timeoutMs,
      signal: user.signal,
    });
  expect(await run(50)).toMatchObject({ code: null });
  // This limit is far longer than the test, so only the abort can end the child.
  const cancelled = run(600_000);
  leave.abort();
  expect(await cancelled).toMatchObject({ code: null });
});
