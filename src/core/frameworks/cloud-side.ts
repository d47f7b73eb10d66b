/*
 * Assembles what one user's cloud conversations need. The downloader, the injected fault and the
 * cron access are built once and shared, while each opened side gets its own store, copies,
 * backfill, documents and framework. A download goes through the shared checked downloader and is
 * then recorded in that user's copies, and the backfill takes the same path. Framework events
 * reach the caller's hook first, and a finished turn also starts the work on its documents.
 */
import { stat } from 'node:fs/promises';
import type { RiskControlService } from '#core/account';
import { debugSetting, type Log, type NetworkRoutes, type UserScope } from '#core/base';
import {
  type CloudDownloadRequest,
  type CloudDownloadResult,
  type DownloadCloudFile,
  LocalCopies,
  createCloudFileDownloader,
} from '#core/drive';
import type { FrameworkEvent } from '#shared/chat/events';
import type { Platform } from '#shell';
import { checkedDownload, cloudFileFault } from './cloud-files/checked-download.ts';
import type { CloudChatClient } from './cloud/client/client.ts';
import { createCloudCron } from './cloud/cron/cloud-cron.ts';
import { CloudCronQuery } from './cloud/cron/cron-query.ts';
import { AnswerDocuments } from './cloud/files/answer-documents.ts';
import { CloudFileBackfillService } from './cloud/files/backfill.ts';
import { createCloudFileModerator } from './cloud/files/moderated-download.ts';
import { CloudFramework, type CloudFrameworkOptions } from './cloud/framework.ts';
import { CloudStore } from './cloud/store/cloud-store.ts';
import type { AvailableModels } from './local/turns/model-params.ts';

/** One user's cloud conversations, the framework that runs them, and the downloads of their files. */
export interface CloudSide {
  store: CloudStore;
  framework: CloudFramework;
  backfill: CloudFileBackfillService;
  download: DownloadCloudFile;
  documents: AnswerDocuments;
  /** The files of cloud tasks, with the content that their agents have. */
  copies: LocalCopies;
  /** Ends the running turns and saves the store. */
  close(): Promise<void>;
}

/**
 * Apart from `onEvent`, the hooks are handed to the framework as they are.
 */
export interface CloudSideHooks extends Pick<CloudFrameworkOptions, 'reportSink' | 'historyLoader'> {
  onEvent(event: FrameworkEvent): void;
}

export type OpenCloudSide = (user: UserScope, hooks: CloudSideHooks) => Promise<CloudSide>;

export interface CloudSideDeps {
  log: Log;
  platform: Pick<Platform, 'markFromWeb'>;
  routes: NetworkRoutes;
  client: CloudChatClient;
  safety: Pick<RiskControlService, 'checkFile' | 'isRejectedFilePath' | 'recordFileReject' | 'listRejectEntries'>;
  /** Undefined while the user's own model service supplies the models. */
  accountModels(): AvailableModels | undefined;
}

export function cloudSideOpener({
  log,
  platform,
  routes,
  client,
  safety,
  accountModels,
}: CloudSideDeps): OpenCloudSide {
  const downloader = createCloudFileDownloader({
    platform,
    agentProvider: (url) => routes.resolveAppProxyAgent(url),
    fallbackAgentProvider: (url) => routes.resolveFallbackAgent(url),
    logger: log,
  });
  // Read once for each opener, so a changed setting has no effect on an existing one. The counts
  // of `fail1` and `fail2` also carry over from one opened user to the next.
  const fault = cloudFileFault(debugSetting('CLOUD_FILE_FAULT'));
  const downloadChecked = checkedDownload(downloader, log, fault);
  const cron = createCloudCron(new CloudCronQuery(client));

  return async ({ root, signal }, { onEvent, ...hooks }) => {
    const store = new CloudStore({
      logger: log,
      riskRejectProvider: () => safety.listRejectEntries(),
      onRecovered: () => onEvent({ type: 'conversation-changed', markUnread: false }),
    });
    // Awaited first, so that the backfill, the documents and the framework are created around a
    // store that already has its folder.
    await store.setBaseDir(root);
    const copies = new LocalCopies(root, 'cloud-copies.json');
    async function download(request: CloudDownloadRequest): Promise<CloudDownloadResult> {
      // The user's signal is just the default: a request that brings its own `signal` replaces it.
      const result = await downloadChecked({ signal, ...request });
      // False after a failed download and undefined if the file can't be read any more. In both
      // cases nothing is recorded and the result is returned unchanged.
      const file = result.ok && (await stat(result.path).catch(() => undefined));
      const { conversationId: id = '' } = request;
      if (file) await copies.addOfTask({ id, path: result.path, version: undefined, file });
      return result;
    }
    const backfill = new CloudFileBackfillService({
      store,
      downloader: download,
      destDir: (file) => store.folderFor(file),
      fileModerator: createCloudFileModerator(safety),
      onConversationsChanged(ids) {
        for (const conversationId of ids) onEvent({ type: 'conversation-changed', conversationId, markUnread: false });
      },
      logger: log,
    });

    const documents = new AnswerDocuments(store, copies);
    const framework = new CloudFramework(
      {
        onEvent(event) {
          onEvent(event);
          // Not awaited, so the hook has seen `done` before the documents are complete.
          if (event.type === 'done') void documents.complete(event.conversationId);
        },
      },
      {
        ...hooks,
        conn: client,
        store,
        cron,
        // Asked on each call, so a switch between account models and the user's own service
        // applies without reopening the side.
        modelProvider: () => accountModels()?.defaultModel,
        // A model marked `gray` is skipped even if its name matches, which gives undefined, as for
        // an unknown name.
        modelInputProvider: (name) => accountModels()?.models.find(({ value, gray }) => value === name && !gray)?.input,
        files: backfill,
      },
    );

    async function close(): Promise<void> {
      // Turns end while the client and the store can still be used; the store and the copies are
      // closed last.
      await framework.disconnect();
      backfill.reset();
      // The client outlives this side, but stopping it closes the socket whoever is using it, so
      // pending memory queries fail too.
      client.stop();
      await Promise.all([store.setBaseDir(undefined), copies.close()]);
    }
    return { store, framework, backfill, download, documents, copies, close };
  };
}
