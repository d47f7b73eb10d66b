/*
 * Makes a production build in a folder of its own and checks it in two ways. The first test
 * searches its text files for development settings and code, taking the names of the settings from
 * the architecture guide. The second starts the build with such settings and shows that they
 * change nothing. Both need the build that beforeAll makes, and afterAll deletes it.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { cp, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { TestComputer } from '../support/application.ts';
import { canShowWindows, Screen } from '../support/screen.ts';

const ROOT = join(import.meta.dirname, '../..');
/**
 * The suffix gives for example "build-release", so the clean-up never deletes the folder of the
 * ordinary build.
 */
const BUILD_NAME = `${process.env.ZARN_BUILD_DIR ?? 'build'}-release`;
const buildDir = join(ROOT, BUILD_NAME);
const screen = new Screen();
let computer: TestComputer | undefined;
let app: ChildProcess | undefined;

beforeAll(async () => {
  const env = { ...process.env, ZARN_BUILD_DIR: BUILD_NAME };
  await promisify(execFile)(process.execPath, ['scripts/build.mjs', '--prod'], { cwd: ROOT, env });
}, 300_000);

afterAll(async () => {
  // kill() returns false for a process that has already ended. Waiting for its exit event would
  // then never finish.
  if (app?.kill()) await once(app, 'exit');
  screen.dispose();
  await computer?.dispose();
  await rm(buildDir, { recursive: true, force: true });
});

test('a release build holds no stand-in and none of the development settings', async () => {
  const guide = await readFile(join(ROOT, 'docs/architecture.md'), 'utf8');
  const table = /## Development settings.*?\n\n(\|.*?)\n\n/s.exec(guide)![1]!;
  // The first cell of a row may name several settings, and the heading rows name none, hence the
  // flatMap and the empty list.
  const settings = [...table.matchAll(/^\| (.*?) \|/gm)].flatMap(([, names]) => names!.match(/ZARN_\w+/g) ?? []);
  // Guards the parsing: if it found no names, the search below would pass without looking for any
  // setting.
  expect(settings).toContain('ZARN_DATA_DIR');
  const forbidden = new RegExp([...settings, 'process\\.env\\[`ZARN_', '^// dev/', '"(?:\\.\\./)+dev/'].join('|'), 'm');

  const paths = await readdir(buildDir, { recursive: true });
  expect(paths).not.toContain('dev');
  const findings = [];
  for (const path of paths.filter((name) => /\.(?:[cm]?js|map|html)$/.test(name))) {
    const found = forbidden.exec(await readFile(join(buildDir, path), 'utf8'));
    if (found) findings.push(`${path}: ${found[0]}`);
  }
  expect(findings).toEqual([]);
});

test.runIf(canShowWindows)(
  'a release build opens its sign-in window and ignores the development settings',
  async () => {
    computer = await TestComputer.create();
    const home = join(computer.dir, 'home');
    await mkdir(home);
    await cp(join(computer.dir, 'installation/resources/services.json'), join(buildDir, 'resources/services.json'));
    await screen.start();
    // The environment is built from nothing rather than copied, so settings of the test run cannot
    // leak in. The two development settings are added on purpose: obeyed, the first would leave no
    // window to measure and the second would create the data folder.
    const env = { PATH: process.env.PATH, ZARN_BROWSER: process.env.ZARN_BROWSER, HOME: home, DISPLAY: screen.display };
    app = spawn(process.execPath, [join(buildDir, 'core/main.js')], {
      env: { ...env, ZARN_HEADLESS: '1', ZARN_DATA_DIR: computer.dataDir },
      stdio: 'ignore',
    });

    // The page asks for this size once it has learned from the core that nobody is signed in.
    await expect.poll(() => screen.activeSize(), { timeout: 60_000 }).toBe('716x690');
    await expect
      .poll(() => screen.xdotool('getactivewindow getwindowname'), { timeout: 20_000 })
      .toContain('PelvoDevu');
    expect(existsSync(computer.dataDir)).toBe(false);

    const exited = once(app, 'exit');
    await screen.xdotool('key ctrl+w');
    expect(await exited).toEqual([0, null]);
  },
);
