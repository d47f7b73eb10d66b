import type { Protocol } from 'devtools-protocol';
import type { DevToolsSession } from './devtools-session.ts';
import type { BrowserProxy } from './start-browser.ts';

/** The user's current proxy settings. */
export interface ProxySetting {
  browserProxy(): BrowserProxy | undefined;
  readManualProxyAuth(): Promise<ProxyAccess | undefined>;
}

export interface ProxyAccess {
  username: string;
  password: string;
}

/** Supplies the saved proxy credentials. If they are missing or rejected, the browser prompts the user. */
export function answerProxy(session: DevToolsSession, proxyAccess: () => Promise<ProxyAccess | undefined>): void {
  const answered = new Set<string>();
  session.on('Fetch.authRequired', async ({ requestId, authChallenge }) => {
    const access = authChallenge.source === 'Proxy' && !answered.has(requestId) ? await proxyAccess() : undefined;
    answered.add(requestId);
    const authChallengeResponse: Protocol.Fetch.AuthChallengeResponse = access
      ? { response: 'ProvideCredentials', ...access }
      : { response: 'Default' };
    session.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => undefined);
  });
}
