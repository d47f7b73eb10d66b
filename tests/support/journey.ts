import { mkdir, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, vi } from 'vitest';
import type { CloudControl } from '../../dev/cloud/services.ts';
import { TestComputer } from './application.ts';
import { signIn } from './person.ts';

// These are live bindings: importers always see the current value, also after a restart. Each test file has its own.
export let computer: TestComputer;
export let control: CloudControl;
export let page: Page;

let baseEnv: NodeJS.ProcessEnv;

interface JourneyOptions {
  /** The state of the app when the tests begin. Defaults to "signed-in". */
  app?: 'signed-in' | 'signed-out' | 'not-started';
  /** Gives each test its own computer. By default the tests of a file share one. */
  perTest?: boolean;
  /** Runs before the app starts. May return environment variables, which apply to every start. */
  prepare?(): Promise<NodeJS.ProcessEnv | void>;
}

/** Registers the hooks that create and dispose the computer. Call it once at the top of a test file. */
export function setUpJourney({ app = 'signed-in', perTest = false, prepare }: JourneyOptions = {}): void {
  (perTest ? beforeEach : beforeAll)(async () => {
    computer = await TestComputer.create();
    control = computer.development.cloud.control;
    baseEnv = { PATH: `${programsDir()}${delimiter}${process.env.PATH}`, ...(await prepare?.()) };
    if (app !== 'not-started') await startApp();
    if (app === 'signed-in') await signIn(page);
  });
  (perTest ? afterEach : afterAll)(() => computer.dispose());
}

/** Starts the app and points `page` at its window. */
export async function startApp(env: NodeJS.ProcessEnv = {}, args: string[] = []): Promise<void> {
  page = await computer.start({ ...baseEnv, ...env }, args);
}

/** Points `page` at the window that the running app opens next. */
export async function attachToWindow(): Promise<void> {
  page = await computer.attach();
}

/** Right after a start, the window has no banner yet that says that the agent is starting. */
export async function untilAgentRuns(): Promise<void> {
  const phase = () => page.evaluate('zarn.rezuvevoviz.health().then((health) => health.phase)');
  await vi.waitUntil(async () => (await phase()) === 'running', { timeout: 60_000, interval: 200 });
}

/** Closes the window, waits for the app to exit and starts it again. */
export async function restartApp(): Promise<void> {
  await computer.closeWindow(page);
  await startApp();
}

/** The folder of the fake programs. It comes first on the app's PATH. */
export function programsDir(): string {
  return join(computer.dir, 'programs');
}

/** Replaces a system program with a shell script, for the app only. Has no effect on Windows. */
export async function fakeProgram(name: string, script = ''): Promise<void> {
  await mkdir(programsDir(), { recursive: true });
  await writeFile(join(programsDir(), name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}
