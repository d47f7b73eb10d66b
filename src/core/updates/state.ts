import type { UpdateState } from '#shared/desktop/updates';
import { isUpdateForced, pickUpdateArtifact, type UpdateFeed } from './feed.ts';
import type { DownloadedInstaller } from './installer-download.ts';

/**
 * What the update service knows and does:
 *
 *   checking ──► up-to-date | available | ready | check-failed
 *   available ──► downloading ──► ready ──► installing ──► the installer ends the application
 *
 *   downloading ──► available            if the download fails
 *   ready ──► verifying ──► ready        before each use, since the installer's file may have been changed or deleted
 *             verifying ──► downloading  if it was
 *   installing ──► ready                 if the installer fails or the user cancels it
 *
 * A check starts from any state but `verifying`, `downloading` and `installing`.
 */
export type State = (Finding | Activity) & { notice: UpdateState['notice'] };

/** What the last successful check found. `error` tells why the last attempt to install it failed. */
export type Finding =
  /** `feed` is undefined before the first check, and if the cloud offers none. */
  | { type: 'up-to-date'; feed?: UpdateFeed }
  | { type: 'available'; feed: UpdateFeed; error?: string }
  | { type: 'ready'; feed: UpdateFeed; installer: DownloadedInstaller; error?: string };

type Activity =
  | { type: 'checking'; last: Finding; isManual: boolean; isFirst: boolean }
  | { type: 'check-failed'; last: Finding; error: string }
  | { type: 'verifying'; feed: UpdateFeed; installer: DownloadedInstaller }
  | { type: 'downloading'; feed: UpdateFeed; received: number; total?: number }
  | { type: 'installing'; feed: UpdateFeed; installer: DownloadedInstaller };

/** Returns undefined while an installer is downloaded, verified or running. */
export function findingOf(state: State): Finding | undefined {
  switch (state.type) {
    case 'checking':
    case 'check-failed':
      return state.last;
    case 'up-to-date':
    case 'available':
    case 'ready':
      return state;
    default:
      return undefined;
  }
}

/** Derives the state that the window receives. */
export function toUpdateState(state: State, currentVersion: string): UpdateState {
  const { notice } = state;
  switch (state.type) {
    case 'checking':
      return { ...toUpdateState({ ...state.last, notice }, currentVersion), status: 'checking', error: undefined };
    case 'check-failed':
      return { ...toUpdateState({ ...state.last, notice }, currentVersion), status: 'error', error: state.error };
    case 'up-to-date':
      return { status: 'up-to-date', notice, badge: false, ...describeRelease(state.feed, currentVersion) };
    case 'available':
      return { status: 'available', ...describeOffer(state, currentVersion), installReady: false, error: state.error };
    case 'downloading':
      return {
        status: 'downloading',
        ...describeOffer(state, currentVersion),
        installReady: false,
        downloadBytes: state.received,
        downloadTotal: state.total,
      };
    case 'verifying':
      return { status: 'available', ...describeReadyOffer(state, currentVersion) };
    case 'ready':
      return { status: 'available', ...describeReadyOffer(state, currentVersion), error: state.error };
    case 'installing':
      return { status: 'installing', ...describeReadyOffer(state, currentVersion) };
  }
}

type Offer = Extract<State, { feed: UpdateFeed }>;

/** A ready installer counts as a complete download. */
function describeReadyOffer(state: Extract<Offer, { installer: DownloadedInstaller }>, currentVersion: string) {
  const { size } = state.installer;
  return { ...describeOffer(state, currentVersion), installReady: true, downloadBytes: size, downloadTotal: size };
}

function describeOffer({ feed, notice }: Offer, currentVersion: string) {
  return {
    notice,
    badge: true,
    ...describeRelease(feed, currentVersion),
    installKind: pickUpdateArtifact(currentVersion, feed)?.kind,
    forced: isUpdateForced(currentVersion, feed) || undefined,
  };
}

function describeRelease(feed: UpdateFeed | undefined, currentVersion: string) {
  const { version: availableVersion = currentVersion, notes, changelog = [] } = feed ?? {};
  return { currentVersion, availableVersion, notes, changelog };
}
