import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdtemp, readFile, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, type Page, chromium } from 'playwright-core';
import { type Development, prepareDevelopment } from '../../dev/application.ts';

const BUILD_DIR = join(import.meta.dirname, '../..', process.env.ZARN_BUILD_DIR ?? 'build');
const QUIT_TIMEOUT_MS = 20_000;

/** A simulated user machine: a cloud, an installation and a data folder that persist across app restarts. */
export class TestComputer {
  readonly dir: string;
  readonly development: Development;
  #process: ChildProcess | undefined;
  #browser: Browser | undefined;

  private constructor(dir: string, development: Development) {
    this.dir = dir;
    this.development = development;
  }

  static async create(): Promise<TestComputer> {
    if (!existsSync(BUILD_DIR)) throw new Error('Journeys run the built application. Build it first: npm run build');
    const dir = await mkdtemp(join(tmpdir(), 'pelvo-'));
    return new TestComputer(dir, await prepareDevelopment({ buildDir: BUILD_DIR, dir: join(dir, 'installation') }));
  }

  /** Another computer on the same cloud. Stop it before this one is disposed. */
  createSecond(): TestComputer {
    return new TestComputer(join(this.dir, 'second'), this.development);
  }

  get dataDir(): string {
    return join(this.dir, 'data');
  }

  /** The browser profile of the app's window. */
  get profileDir(): string {
    return join(this.dataDir, 'pelvoDevuDebug/browser');
  }

  /** PID of the app's main process. */
  get pid(): number {
    return this.#process!.pid!;
  }

  get hasExited(): boolean {
    const { exitCode, signalCode } = this.#process!;
    return exitCode !== null || signalCode !== null;
  }

  /** Call once the window has closed, so that `attach` waits for the next one. */
  async forgetWindow(): Promise<void> {
    await rm(join(this.profileDir, 'DevToolsActivePort'), { force: true });
  }

  /** Starts the app without attaching to its window. */
  async launch(env: NodeJS.ProcessEnv = {}, args: string[] = []): Promise<ChildProcess> {
    await this.forgetWindow();
    this.#process = this.development.startApplication(
      {
        ZARN_HEADLESS: '1',
        // Keeps the app out of the developer's tray, where it would outlive its window.
        DISPLAY: '',
        ZARN_DATA_DIR: this.dataDir,
        ZARN_DEBUG_PORT: '0',
        // Otherwise what a test sees, and how fast, would depend on the office programs of the machine.
        ZARN_OFFICE_CONVERT: 'off',
        // Journeys call the tool servers while no turn runs.
        ZARN_TOOL_GUARD: 'off',
        ...env,
      },
      args,
    );
    return this.#process;
  }

  /** Starts the app and returns its page. */
  async start(env: NodeJS.ProcessEnv = {}, args: string[] = []): Promise<Page> {
    await this.launch(env, args);
    return this.attach();
  }

  /** Waits for the app's window and returns its page. */
  async attach(): Promise<Page> {
    const child = this.#process!;
    for (;;) {
      if (this.hasExited) throw new Error(`The application exited with ${child.exitCode ?? child.signalCode}`);
      const port = (await readFile(join(this.profileDir, 'DevToolsActivePort'), 'utf8').catch(() => '')).split('\n')[0];
      if (port) {
        this.#browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
        break;
      }
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    const context = this.#browser.contexts()[0]!;
    const page = context.pages()[0] ?? (await context.waitForEvent('page'));
    page.setDefaultTimeout(20_000);
    return page;
  }

  /** Closes the window as a user would and waits for the app to exit. */
  async closeWindow(page: Page): Promise<void> {
    const exited = once(this.#process!, 'exit');
    await page.close();
    await exited;
    await this.#browser?.close().catch(() => undefined);
  }

  /** Returns the contents of all log files. */
  async log(): Promise<string> {
    const folder = join(this.dataDir, 'pelvoDevuDebug/logs');
    const entries = await readdir(folder, { recursive: true, withFileTypes: true });
    const files = entries.filter((entry) => entry.isFile());
    return (await Promise.all(files.map((file) => readFile(join(file.parentPath, file.name), 'utf8')))).join('\n');
  }

  /** Asks the app to quit and waits for it to exit. */
  async stop(): Promise<void> {
    const child = this.#process;
    if (!child || this.hasExited) return;
    const exited = once(child, 'exit');
    // On Windows a signal ends a process without cleanup, so it is only the last resort there.
    const windows = process.platform === 'win32' ? (this.#browser?.contexts()[0]?.pages() ?? []) : [];
    for (const page of windows) page.close().catch(() => undefined);
    const timer = setTimeout(() => child.kill('SIGTERM'), windows.length > 0 ? QUIT_TIMEOUT_MS : 0);
    await exited;
    clearTimeout(timer);
  }

  async dispose(): Promise<void> {
    await this.stop();
    await this.#browser?.close().catch(() => undefined);
    await this.development.cloud.close();
    await rm(this.dir, { recursive: true, force: true, maxRetries: 5 });
  }
}
