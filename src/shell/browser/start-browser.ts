import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { PAGE_HOST, PAGE_URL } from '../page-origin.ts';
import type { Platform } from '../platform.ts';
import type { Bounds } from '../window/bounds.ts';
import { DevToolsPipe } from './devtools-pipe.ts';

export interface BrowserProxy {
  server: string;
  /** Hosts that are reached straight. */
  bypassed: string[];
}

export interface BrowserOptions {
  program: string;
  profileDir: string;
  /** The port on which the page is served today. */
  pagePort: number;
  /** Where the window appears. */
  bounds?: Bounds;
  headless: boolean;
  /** Taken by every page but our own; the system's own setting when absent. */
  proxy?: BrowserProxy;
  /** Also opens the debugging port, for tools that attach to the running window; 0 lets the browser choose one. */
  debugPort?: number;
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

const DISABLED_FEATURES = [
  'OverlayScrollbars',
  'WindowsScrollingPersonality',
  'FluentScrollbar',
  'FluentOverlayScrollbar',
  'Translate',
  // With it the browser compiles the page's scripts anew at each start and passes over what it has kept of them.
  'BackgroundResourceFetch',
];

const MAX_LAST_WORDS = 2000;
const END_LIMIT_MS = 3000;

function browserArguments(options: BrowserOptions, isRoot: boolean): string[] {
  const { bounds } = options;
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${options.profileDir}`,
    `--host-resolver-rules=MAP ${PAGE_HOST}:80 127.0.0.1:${options.pagePort}`,
    // Hides the bar that warns of the rule above.
    '--test-type',
    '--no-first-run',
    '--no-default-browser-check',
    '--password-store=basic',
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    `--disable-features=${DISABLED_FEATURES.join(',')}`,
    ...(bounds
      ? [`--window-position=${bounds.x},${bounds.y}`, `--window-size=${bounds.width},${bounds.height}`]
      : []),
    ...(isRoot ? ['--no-sandbox'] : []),
    ...(options.headless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
    ...(options.proxy
      ? [`--proxy-server=${options.proxy.server}`, `--proxy-bypass-list=${options.proxy.bypassed.join(';')}`]
      : []),
    ...(options.debugPort !== undefined ? [`--remote-debugging-port=${options.debugPort}`] : []),
    `--app=${PAGE_URL}`,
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
