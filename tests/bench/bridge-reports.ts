import type { Page } from 'playwright-core';

interface PageInternals {
  _connection: {
    toImpl(page: Page): { delegate: { _mainFrameSession: { _client: { send(method: string): Promise<void> } } } };
  };
}

/**
 * Playwright has the browser report each message of the bridge with its content, which no user's browser does. For a
 * large file, that takes longer than sending it.
 */
export async function stopBridgeReports(page: Page): Promise<void> {
  const { _connection: connection } = page as unknown as PageInternals;
  await connection.toImpl(page).delegate._mainFrameSession._client.send('Network.disable');
}
