/*
 * Sets up Office document conversion and ties it to the user's session. One conversion client
 * serves the reader, the delayed sweep and the warming, so cancelling or closing it affects them
 * all. Entering a user area starts the warming in the background, leaving it aborts the warming
 * and cancels the client, and quitting closes the client.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { debugSetting, type Feature, type Logger, type UserArea, formatError, withoutCoreSecrets } from '#core/base';
import { FolderRules } from '#core/workspaces';
import type { OfficeWorkerData } from '#shared/files/office-messages';
import { delay } from '#shared/lib/async';
import type { Platform } from '#shell';
import { OfficeConversionClient } from './office/conversion-client.ts';
import { PreviewEncoder } from './office/encoder.ts';
import { OfficeReader } from './office/office-reader.ts';

export interface PreviewsDeps {
  appDir: string;
  dataDir: string;
  isSafeMode: boolean;
  platform: Pick<Platform, 'kind' | 'path' | 'killTree' | 'isFromWeb'>;
  log: Pick<Logger, 'info' | 'warn' | 'error' | 'logDir'>;
  /** The signed-in user's folders whose documents are converted in advance. */
  warmRoots(): Promise<string[]>;
}

/** Background work waits until the window and the agent have started. */
const WARM_DELAY_MS = 5000;
const SWEEP_DELAY_MS = 30_000;

/** Document conversion and pre-warming. The threads start on first use. */
export function createPreviews(deps: PreviewsDeps) {
  const { appDir, dataDir, platform, log } = deps;
  const isWindows = platform.kind === 'windows';
  // When this is off, the reader gets no client and neither the sweep nor the warming starts; the
  // encoder is still passed on.
  const isConverting = debugSetting('OFFICE_CONVERT') !== 'off';
  const logOfficePreview = (line: string) => log.info(`[office] ${line}`);

  // `clearCache` deletes this same `cacheDir`, so the worker and the deletion can't drift apart.
  const workerData: OfficeWorkerData = {
    cacheDir: join(dataDir, 'preview-docx-cache'),
    tempRoot: join(dataDir, 'office-conversion'),
  };
  const client = new OfficeConversionClient({
    startWorker: () => new Worker(join(appDir, 'workers/office.js'), { workerData, env: withoutCoreSecrets() }),
    killTree: (pid) => platform.killTree(pid),
    log: (message, level = 'info') => log[level](message),
  });
  const encoder = new PreviewEncoder(() => new Worker(join(appDir, 'workers/encoder.js')));

  // Without `unref`, the pending timer would keep the process alive for up to 30 seconds.
  if (isConverting && isWindows) setTimeout(() => client.sweep(), SWEEP_DELAY_MS).unref();

  async function warm(signal: AbortSignal): Promise<void> {
    await delay(WARM_DELAY_MS, signal);
    // Imported only after the delay, so that loading the module doesn't compete with the start
    // either.
    const { startDocxPreviewWarming } = await import('./warming/start-warming.ts');
    const warmingDeps = {
      folders: new FolderRules(platform.path),
      roots: deps.warmRoots,
      convert: (file: string, mtimeMs: number) => client.warmCache(file, mtimeMs, 'docx'),
      // A platform without this check reports each file as not from the web.
      isFromWeb: async (file: string) => (await platform.isFromWeb?.(file)) ?? false,
      log: logOfficePreview,
    };
    startDocxPreviewWarming(warmingDeps, process.env.ZARN_DOCX_WARM, signal);
  }

  let warming: AbortController | undefined;
  const stopDocxPreviewWarming = () => warming?.abort();
  const warmArea: UserArea = {
    async enter() {
      if (!isConverting || deps.isSafeMode) return;
      // An aborted controller can't be reused, so each entry makes a new one. The local `signal`
      // keeps the handler below tied to its own run, even after a later entry has replaced
      // `warming`.
      const { signal } = (warming = new AbortController());
      // Not awaited, or `enter` would last at least as long as the delay. An error after an abort
      // is expected and isn't logged.
      warm(signal).catch((error: unknown) => signal.aborted || log.warn(`[office] 预热未启动: ${formatError(error)}`));
    },
    async leave() {
      stopDocxPreviewWarming();
      client.cancel();
    },
  };

  const feature = {
    userAreas: [warmArea],
    async onQuit() {
      stopDocxPreviewWarming();
      // A failed close is logged and swallowed, so `onQuit` still resolves.
      await client.close().catch((error: unknown) => log.error(`Office 退出清理失败: ${formatError(error)}`));
    },
  } satisfies Feature;
  return {
    ...feature,
    office: new OfficeReader({ client: isConverting ? client : undefined, encoder, logOfficePreview }),
    /** Deletes the converted documents. */
    clearCache: () => rm(workerData.cacheDir, { recursive: true, force: true }),
  };
}
