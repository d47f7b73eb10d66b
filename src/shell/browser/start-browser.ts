import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import type { Platform } from '../platform.ts';
import { DevToolsPipe } from './devtools-pipe.ts';

export interface BrowserProxy {
  server: string;
  /** Hosts that are reached straight. */
  bypassed: string[];
}

export interface BrowserOptions {
  program: string;
  profileDir: string;
  headless: boolean;
  /** Taken by every page but our own; the system's own setting when absent. */
  proxy?: BrowserProxy;
  /** What this browser is started for. */
  args: string[];
  /** The browser ended by a fault, and not because it was asked to. */
  onCrash(crash: { type: 'browser'; reason: string; exitCode?: number }): void;
}

export interface Browser {
  pipe: DevToolsPipe;
  /** Unknown when it couldn't start. */
  pid: number | undefined;
  /** Answers the browser's last words, which say why it couldn't start. */
  end(): Promise<string>;
}

const MAX_LAST_WORDS = 2000;
const END_LIMIT_MS = 3000;

function browserArguments({ profileDir, headless, proxy, args }: BrowserOptions, isRoot: boolean): string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${profileDir}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--password-store=basic',
    ...(isRoot ? ['--no-sandbox'] : []),
    ...(headless ? ['--headless=new'] : []),
    ...(proxy ? [`--proxy-server=${proxy.server}`, `--proxy-bypass-list=${proxy.bypassed.join(';')}`] : []),
    ...args,
  ];
}

export function startBrowser(platform: Platform, options: BrowserOptions): Browser {
  const child = spawn(options.program, browserArguments(options, process.getuid?.() === 0), {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    detached: platform.childrenLeadGroups,
  });
  const pipe = new DevToolsPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const exited = watchExit(child);
  let isAskedToEnd = false;
  child.once('exit', (exitCode, signal) => {
    if (isAskedToEnd || exitCode === 0) return;
    options.onCrash({ type: 'browser', reason: signal ?? 'exit', ...(exitCode !== null && { exitCode }) });
  });

  async function end() {
    isAskedToEnd = true;
    pipe.browser.send('Browser.close').catch(() => undefined);
    const timer = setTimeout(() => child.pid && platform.killTree(child.pid), END_LIMIT_MS);
    const lastWords = await exited;
    clearTimeout(timer);
    return lastWords;
  }

  return { pipe, pid: child.pid, end };
}

function watchExit(child: ChildProcess): Promise<string> {
  let lastWords = '';
  child.stderr?.on('data', (chunk: Buffer) => {
    lastWords = (lastWords + chunk.toString()).slice(-MAX_LAST_WORDS);
  });
  return new Promise((resolve) => {
    child.on('error', (error) => resolve(error.message));
    child.on('close', () => resolve(lastWords.trim()));
  });
}
