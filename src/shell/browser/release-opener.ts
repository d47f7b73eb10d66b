import type { DevToolsSession } from './devtools-session.ts';

const NO_NETWORK = { offline: true, latency: 0, downloadThroughput: -1, uploadThroughput: -1 };

/**
 * Call before closing a page that another page has just opened: the opener is blocked until the new page runs. The new
 * page is taken offline first so that it can't load anything.
 */
export async function releaseOpener(opened: DevToolsSession): Promise<void> {
  try {
    await opened.send('Network.emulateNetworkConditions', NO_NETWORK);
    await opened.send('Runtime.runIfWaitingForDebugger');
  } catch {
    // The page has already closed.
  }
}
