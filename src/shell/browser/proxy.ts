import type { Protocol } from 'devtools-protocol';
import type { DevToolsSession } from './devtools-session.ts';
import type { BrowserProxy } from './start-browser.ts';

/** The user's current proxy settings. */
export interface ProxySetting {
  browserProxy(): BrowserProxy | undefined;
  readManualProxyAuth(): Promise<ProxyCredentials | undefined>;
}

export interface ProxyCredentials {
  username: string;
  password: string;
}

/**
 * Supplies the saved proxy credentials. If they are missing or rejected, or if a site asks for some, the browser prompts
 * the user. A headless one can't, so it must cancel, which shows the site's own page about it.
 */
export function handleProxyAuth(
  session: DevToolsSession,
  proxyCredentials: () => Promise<ProxyCredentials | undefined>,
  otherwise: 'Default' | 'CancelAuth' = 'Default',
): void {
  const attempted = new Set<string>();
  session.on('Fetch.authRequired', async ({ requestId, authChallenge }) => {
    const credentials =
      authChallenge.source === 'Proxy' && !attempted.has(requestId) ? await proxyCredentials() : undefined;
    attempted.add(requestId);
    const authChallengeResponse: Protocol.Fetch.AuthChallengeResponse = credentials
      ? { response: 'ProvideCredentials', ...credentials }
      : { response: otherwise };
    session.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => undefined);
  });
}
