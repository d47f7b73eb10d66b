import type { DevToolsSession } from './devtools-session.ts';

const NO_NETWORK = { offline: true, latency: 0, downloadThroughput: -1, uploadThroughput: -1 };

/**
 * To be done before a page is closed that another one has just opened: the opener stands still until the new page
 * runs, for good if it never does. What runs then can load nothing.
 */
export async function releaseOpener(opened: DevToolsSession): Promise<void> {
  try {
    await opened.send('Network.emulateNetworkConditions', NO_NETWORK);
    await opened.send('Runtime.runIfWaitingForDebugger');
  } catch {
    // It has gone by itself.
  }
}
