/*
 * Connects the analytics parts to the app's bridge when the module loads, and offers the functions
 * and hooks through which views report. All events go through the track function of one client,
 * which holds them back until it has started. Page events come from a single switcher that is fed
 * by the route, open overlays and the visibility of the document. The stream and run watchers live
 * only as long as the view that calls useUsageTracking.
 */
import { useEffect } from 'react';
import { zarn } from '../bridge/zarn.ts';
import { createTrackingClient } from './client.ts';
import type { CronOpReport } from './cron-op-reports.ts';
import { createOverlayPresence, createPageSwitcher, resolveRouteView } from './page-views.ts';
import { createResourceUsage } from './resource-usage.ts';
import { type RunStore, watchCompletedRuns } from './run-reports.ts';
import { loadOrvashSdk } from './sdk.ts';
import { ORVASH_CRON_SCOPE_TAB, ORVASH_PAGE, type PageId } from './vocabulary.ts';

export { ORVASH_PAGE };

/**
 * One client serves the whole module, so its queue and state outlive the components that report
 * through it.
 */
const client = createTrackingClient({ app: zarn.app, tracking: zarn.tracking, loadSdk: loadOrvashSdk });
const { track } = client;
const resources = createResourceUsage({
  listConnectors: () => zarn.connectors.definitions(),
  track,
  listSkills: zarn.skills.list,
  onStream: zarn.chat.onStream,
  onTeamEvent: zarn.experts.onTeamEvent,
});
const pages = createPageSwitcher({
  onEnter: ({ page, dialogPageId }, enteredAt) => track('enter', page, { dialogPageId, enteredAt }),
  onQuit: ({ page, dialogPageId }, dwellMs) => track('quit', page, { dialogPageId, dwellMs }),
});
/**
 * Overlays send no events themselves; their changes go to the page switcher, which has the enter
 * and quit callbacks.
 */
const overlays = createOverlayPresence({ onChange: pages.setOverlay });

export const { setTrackingEnabled } = client;
export const { reportCommonCall } = resources;

interface ClickFields {
  /** The action. */
  aid: string;
  /** The label of what was clicked. */
  text: string;
  tab?: string;
  pos?: number;
  cid?: string | Record<string, string>;
  ext_info?: string;
}

export function reportClick(page: PageId, fields: ClickFields): void {
  track('click', page, fields);
}

type FileAction =
  | 'preview_file'
  | 'res_file_share'
  | 'res_file_copy_path'
  | 'res_file_upload_cloud'
  | 'res_file_open_directory';

/** For a file that a conversation produced. */
export function reportResultFileAction(
  aid: FileAction,
  identity: string,
  conversationId: string | undefined,
  extra: string | undefined,
  label: string,
): void {
  // The identity goes to cid and the label to text. Most parameters are plain strings, and their
  // order differs from reportFilePreviewAction, so the compiler won't notice a mix-up.
  track('click', ORVASH_PAGE.chat, { aid, text: label, cid: identity, dialogPageId: conversationId, ext_info: extra });
}

/** For an entry of the user's file list. */
export function reportFilePreviewAction(aid: FileAction, name: string, fileId: string, conversationId?: string): void {
  track('click', ORVASH_PAGE.filePreview, { aid, text: name, cid: fileId, dialogPageId: conversationId });
}

/** For a change that the agent made to a scheduled task. */
export function reportCronOp({ op, scope, item, dialogPageId, resultCode }: CronOpReport): void {
  // The scope is translated to its tab, and the single task is wrapped in a list.
  track('expose', ORVASH_PAGE.automation, {
    aid: op,
    tab: ORVASH_CRON_SCOPE_TAB[scope],
    c: [item],
    source: 'chat',
    dialogPageId: dialogPageId.trim(),
    resultCode,
  });
}

/** Counts the calling dialog as a page for as long as it is mounted. */
export function useOverlayPage(page: PageId): void {
  // The cleanup holds the page it entered with, so a changed page leaves the old one before
  // entering the new one.
  useEffect(() => {
    overlays.enter(page);
    return () => overlays.leave(page);
  }, [page]);
}

/** Starts analytics, and reports page views, turns and resource use while the calling view is mounted. */
export function useUsageTracking(store: RunStore, path: string): void {
  useEffect(() => {
    // Starting waits for an idle moment, but is due after 3 seconds at the latest. Events until
    // then stay in the client's queue.
    const idle = requestIdleCallback(() => void client.initTracking(), { timeout: 3000 });
    const followVisibility = () => pages.setSuspended(document.hidden);
    const stops = [resources.initResourceUsageTracking(), watchCompletedRuns(store, zarn.cron, track, reportCronOp)];
    // The listener hears only later changes, so the current state is applied once by hand; a
    // window that opens hidden is suspended from the beginning.
    followVisibility();
    document.addEventListener('visibilitychange', followVisibility);
    // Cancels the start if it is still waiting, ends the subscriptions and clears the route page.
    // The client itself is not stopped.
    return () => {
      cancelIdleCallback(idle);
      document.removeEventListener('visibilitychange', followVisibility);
      for (const stop of stops) stop();
      pages.setRoutePage(undefined);
    };
  }, [store]);
  // Kept apart from the effect above so that navigation doesn't restart tracking or renew the
  // subscriptions. On mount it runs second, when the visibility has already been applied.
  useEffect(() => pages.setRoutePage(resolveRouteView(path)), [path]);
}
