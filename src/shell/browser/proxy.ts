import type { Protocol } from 'devtools-protocol';
import type { DevToolsSession } from './devtools-session.ts';
import type { BrowserProxy } from './start-browser.ts';

/** What the user has chosen by now. */
export interface ProxySetting {
  browserProxy(): BrowserProxy | undefined;
  /** What the proxy asks for. */
  readManualProxyAuth(): Promise<ProxyAccess | undefined>;
}

export interface ProxyAccess {
  username: string;
  password: string;
}

/** The user has told the proxy's password before. Where it is refused, or not known, the browser asks him. */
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
