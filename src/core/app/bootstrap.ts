import { join } from 'node:path';
import { inspect } from 'node:util';
import { SecureStore } from '#core/account/early';
import {
  APP_DISPLAY_NAME,
  BUILD_FLAVOR,
  DATA_DIR_NAME,
  Owner,
  createLogger,
  createPrivateDir,
  reapOwnedChildren,
  resolveDataDir,
} from '#core/base';
import { openDesktop } from '#core/desktop';
import { AppProxy } from '#core/runtime/early';
import { failureText } from '#shared/lib/errors';
import { type Instance, type Platform, claimInstance, createPlatform } from '#shell';
import type { AreasDeps } from './connect-areas.ts';
import { runQuitSteps } from './session/quit.ts';
import { watchUncaughtErrors } from './session/uncaught.ts';
import { followTimeZone } from './time-zone.ts';
import { IpcBreadcrumbs } from './watchdog/breadcrumbs.ts';
import { watchLoop } from './watchdog/watch-loop.ts';

export interface Installation {
  version: string;
  /** Contains the built page and its bridge script. */
  appDir: string;
  resourcesDir: string;
  /** The directory that an update replaces. Undefined when running from source. */
  installDir?: string;
  /** The script that shortcuts and auto-start run, unless this program starts the application by itself. */
  launchScript?: string;
  /** A checkout of the agent's sources to run instead of the installed agent. */
  runtimeSourceRoot?: string;
  /** Leaves out the background work that the application can do without, to recover from a fault in it. */
  isSafeMode: boolean;
  headless: boolean;
  debugPort?: number;
}

/** Longer than the process listing, the kills and the cleanup script may take together. */
const REAP_TIMEOUT_MS = 40_000;

/** Opens the window, then starts the core. Resolves after the window has closed and cleanup is done. */
export async function bootstrapApp(installation: Installation): Promise<void> {
  const platform = createPlatform();
  let dataDir = join(platform.appDataDir, DATA_DIR_NAME);
  try {
    const instance = await claimInstance(platform, dataDir);
    if (!instance) {
      console.log(`${APP_DISPLAY_NAME} was already running, and its window is open now. Quit it to start this build.`);
      return;
    }
    // Only now, because this moves an earlier version's data, which a running instance may still be using.
    const reports: string[] = [];
    const report = (message: string) => void reports.push(message);
    dataDir = resolveDataDir(platform.appDataDir, report);
    createPrivateDir(dataDir, report);
    await runApp({ installation, platform, instance, dataDir, reports });
  } catch (error) {
    const reason = [failureText(error), (error as NodeJS.ErrnoException).path].filter(Boolean).join('\n');
    const text = `${APP_DISPLAY_NAME} 因错误退出：\n${reason}\n\n日志：\n${join(dataDir, 'logs')}`;
    if (!installation.headless) await platform.showError(APP_DISPLAY_NAME, text);
    throw error;
  }
}

interface Start {
  installation: Installation;
  platform: Platform;
  instance: Instance;
  dataDir: string;
  /** What there is to log about the data directory. */
  reports: string[];
}

async function runApp({ installation, platform, instance, dataDir, reports }: Start): Promise<void> {
  const { version, appDir, resourcesDir, installDir, headless, debugPort } = installation;
  const log = createLogger(join(dataDir, 'logs'));
  const crashed = watchUncaughtErrors(log);
  const owner = new Owner(log);
  const quitHooks: AreasDeps['quitHooks'] = [];
  let closeWindow = async () => {};
  try {
    const breadcrumbs = new IpcBreadcrumbs();
    const store = new SecureStore(platform, dataDir);
    const network = new AppProxy({ dataDir, platform, secrets: store, log });
    const describeIpc = () => breadcrumbs.formatIpcBreadcrumb();
    owner.add(watchLoop({ log, describeIpc, onResume: () => network.noteResume() }));
    owner.add(followTimeZone());
    for (const message of reports) log.info(message);
    log.info(`PelvoDevu ${version} (${BUILD_FLAVOR}) 启动${installation.isSafeMode ? '（安全模式）' : ''}`);

    await network.load();
    log.guard(() => network.collectSecretValuesForLogGuard());

    // The browser is the slowest part of startup, so launch it before loading the rest of the core.
    const launch = [process.execPath, installation.launchScript ?? []].flat();
    const desktop = await openDesktop({
      appDir,
      dataDir,
      launch,
      platform,
      instance,
      log,
      headless,
      proxy: network,
      debugPort,
    });
    closeWindow = () => desktop.dispose();

    // SIGHUP means that the console was closed. A signal can arrive twice: from the terminal and from the parent.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, desktop.requestQuit);
    const ended = Promise.race([desktop.closed, crashed]);
    const connect = async () => {
      const { connectAreas } = await import('./connect-areas.ts');
      const areas = { installation, launch, platform, dataDir, log, owner, breadcrumbs, store, network, desktop };
      await connectAreas({ ...areas, quitHooks });
    };
    // The user may quit while the start is slow or hangs.
    await Promise.race([connect(), ended]);
    await ended;
  } catch (error) {
    log.error(`[fatal] 应用因错误退出: ${inspect(error)}`);
    throw error;
  } finally {
    log.info('应用退出，清理运行资源…');
    log.writeAudit({ event: 'app.exit', source: 'main', result: 'started' });
    const hooks = Promise.allSettled(quitHooks.map(async (run) => run()));
    const reap = async () => {
      await Promise.all([hooks, reapOwnedChildren({ platform, log, dataDir, resourcesDir, installDir })]);
    };
    const steps = [
      // Close the window first so that quitting feels immediate.
      { run: closeWindow },
      { run: () => owner.dispose() },
      // A hung service may have left child processes. Reap them before a new instance can start its own.
      { run: reap, timeoutMs: REAP_TIMEOUT_MS },
      { run: () => instance.dispose() },
    ];
    await runQuitSteps(steps, log);
    log.dispose();
  }
}
