import { type ChildProcess, execFile } from 'node:child_process';
import { once } from 'node:events';
import { cp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { type Page, chromium } from 'playwright-core';
import { delay } from '#shared/lib/async';
import type { Wine } from './wine.ts';

const ROOT = join(import.meta.dirname, '../..');
const APP = 'C:\\my app';
const PROGRAM = `${APP}\\build\\PelvoDevu.exe`;
/** Wine rejects the socket options behind this call, which `fetch` makes for every connection. */
const NO_KEEP_ALIVE = "require('net').Socket.prototype.setKeepAlive = function () { return this; };\n";

/** Copies the build to the Windows drive. The packages are linked: most include their binaries for Windows. */
export async function installApplication(wine: Wine): Promise<void> {
  const app = wine.linuxPath(APP);
  await cp(join(ROOT, process.env.ZARN_BUILD_DIR ?? 'build'), join(app, 'build'), { recursive: true });
  await cp(join(ROOT, 'package.json'), join(app, 'package.json'));
  await symlink(join(ROOT, 'node_modules'), join(app, 'node_modules'));
  const agent = join(app, 'build/dev/agent.cjs');
  await writeFile(agent, `'use strict';\n${NO_KEEP_ALIVE}${await readFile(agent, 'utf8')}`);
}

export interface WindowsApplication {
  page: Page;
  /** Returns the page of a window that has opened again. */
  findPage(): Promise<Page>;
  /** Resolves with the exit code. */
  exited: Promise<number>;
  /** Closes the window and returns the exit code. */
  quit(): Promise<number>;
}

/** Adds the program with which a release starts, made of the Windows installation's Node. */
export async function addReleaseProgram(wine: Wine): Promise<void> {
  const script = join(ROOT, 'scripts/windows-program.mjs');
  const [node, folder] = ['C:\\node\\node.exe', `${APP}\\build`].map((path) => wine.linuxPath(path));
  await promisify(execFile)(process.execPath, [script, node!, folder!]);
}

type Launch = (wine: Wine, env: NodeJS.ProcessEnv) => ChildProcess;

/** Starts the application as `npm start` does. */
export const launchApplication: Launch = (wine, env) =>
  wine.start(['C:\\node\\node.exe', `${APP}\\build\\dev\\start.js`], env);

/** The same, with the program of a release. */
export const launchWithOwnProgram: Launch = (wine, env) => wine.start([PROGRAM, `${APP}\\build\\dev\\start.js`], env);

/** Starts a release as Windows does, with the services of the last `npm start`, which no longer answer. */
export const launchRelease: Launch = (wine, env) =>
  wine.start([PROGRAM], { ZARN_RESOURCES_DIR: `${APP}\\.dev\\resources`, ...env });

/** Starts the application and attaches to its window. `appData` is where it keeps its data. */
export async function startApplication(
  wine: Wine,
  appData: string,
  env: NodeJS.ProcessEnv,
  launch = launchApplication,
): Promise<WindowsApplication> {
  const portFile = wine.linuxPath(`${appData}\\pelvoDevuDebug\\browser\\DevToolsActivePort`);
  await rm(portFile, { force: true });
  const child = launch(wine, {
    ZARN_HEADLESS: '1',
    ZARN_DEBUG_PORT: '0',
    ZARN_BROWSER: 'C:\\stubs\\browser.exe',
    ...env,
  });
  const exited = once(child, 'exit').then(([code]) => code as number);
  const findPage = async () => {
    let port: string | undefined;
    while (!port) {
      if (child.exitCode !== null) throw new Error(`The application exited with code ${child.exitCode}`);
      await delay(50);
      [port] = (await readFile(portFile, 'utf8').catch(() => '')).split('\n');
    }
    await rm(portFile);
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const context = browser.contexts()[0]!;
    context.setDefaultTimeout(60_000);
    return context.pages()[0] ?? (await context.waitForEvent('page'));
  };
  const page = await findPage();
  return {
    page,
    findPage,
    exited,
    async quit() {
      await page.close();
      return exited;
    },
  };
}
