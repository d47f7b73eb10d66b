import { join } from 'node:path';
import { sessionUid } from '#core/account';
import {
  type Feature,
  type Owner,
  emptyLogs,
  formatError,
  mergeSystemCAIntoDefaultTrust,
  migrateBrandedDataDirectories,
  readServiceAddresses,
  setActiveDeviceUid,
} from '#core/base';
import { keptDownloads } from '#core/drive';
import { logPackDir } from '#core/feedback';
import { checkArguments } from './arguments/check-arguments.ts';
import { type FeaturesDeps, createFeatures } from './features.ts';
import { mergeHandlers } from './merge-handlers.ts';
import { createLoginChain } from './session/login-chain.ts';
import { UserSessionCoordinator } from './session/user-session.ts';
import type { IpcBreadcrumbs } from './watchdog/breadcrumbs.ts';

export interface AreasDeps extends Omit<FeaturesDeps, 'services' | 'users'> {
  /** Disposes the features on quit. */
  owner: Owner;
  /** Receives the features' `onQuit` hooks. */
  quitHooks: (() => Promise<void> | undefined)[];
  breadcrumbs: IpcBreadcrumbs;
}

/** Creates the features, restores the last sign-in, and then starts serving the window's requests. */
export async function connectAreas(deps: AreasDeps): Promise<void> {
  const { installation, platform, dataDir, log, owner, breadcrumbs } = deps;
  const { shell, window } = deps.desktop;

  try {
    const { skipped } = await migrateBrandedDataDirectories(dataDir);
    for (const { oldPath, reason, error } of skipped) {
      log.warn(`数据目录未改名: ${oldPath} reason=${reason}${error ? ` ${error}` : ''}`);
    }
  } catch (error) {
    log.warn(`数据目录改名未完成: ${formatError(error)}`);
  }
  await mergeSystemCAIntoDefaultTrust(platform, join(dataDir, 'trusted-certificates.pem'));
  const services = await readServiceAddresses(installation.resourcesDir);

  const invalidateSession = (): undefined => void features.forEach((feature: Feature) => feature.invalidateSession?.());
  const users: UserSessionCoordinator = new UserSessionCoordinator({
    dataDir,
    log,
    areas: () => features.flatMap((feature: Feature) => feature.userAreas ?? []),
    invalidateSession,
    async emptyLogs() {
      await Promise.all([log.logDir, logPackDir(dataDir)].map(emptyLogs));
    },
    async deleteUserFolders(root) {
      await previews.clearCache().catch((error: unknown) => log.warn(`预览缓存未能清理: ${formatError(error)}`));
      return files.workspaces.clearDefaultWorkspaces(root);
    },
    keptFiles: keptDownloads,
    async clearWebviewPartitions() {
      await Promise.all([shell.forgetSignIns(), shell.embedded.clearPartitions()]);
    },
  });
  const { features, account, previews, files, migration } = await createFeatures({ ...deps, services, users });
  features.forEach((feature: Feature) => owner.add(() => feature.dispose?.()));
  deps.quitHooks.push(invalidateSession);
  features.forEach((feature: Feature) => deps.quitHooks.push(() => feature.onQuit?.()));

  const runLoginHooks = createLoginChain(features, log);
  account.auth.onStatusChange((status) => {
    void runLoginHooks(status);
    void window.setLoginWindow(status.phase !== 'authenticated');
  });

  await account.start();
  const session = account.auth.ensureAuthenticated();
  if (session) {
    try {
      const uid = sessionUid(session);
      setActiveDeviceUid(uid);
      // The first start after an upgrade from a single-user version may still have that user's sign-in.
      await migration.runOnce(uid);
      await users.enterUser(uid);
    } catch (error) {
      await account.auth.giveUpRestored(error);
    }
  }
  const isSignedIn = account.auth.ensureAuthenticated() !== null;
  void window.setLoginWindow(!isSignedIn);
  void users.finishSignOut();

  // A type error here means that no feature handles some operation of the bridge contract.
  const handlers = checkArguments(mergeHandlers(features), log);
  shell.serve(handlers, (channel, run) => breadcrumbs.settleTracked(channel, run));
  if (isSignedIn) void runLoginHooks({ phase: 'authenticated' });
}
