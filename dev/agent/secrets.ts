/** The first frame on stdin. Carries secrets that must not appear in files or environment variables. */
export interface Secrets {
  e2aToken: string;
  /** Any value but "stdio" selects the WebSocket. */
  e2aTransport?: string;
  proxyKey?: string;
  /** The gateway's credential for the desktop app's phone relay. */
  localAuth?: { ak: string; sk: string; agentId: string };
  ostrum?: { serviceToken: string };
  pipes?: { cron?: string; agentE2a?: string; relay?: string; expertRepo?: string };
}

export function isSecrets(frame: unknown): frame is Secrets {
  const token = (frame as Partial<Secrets> | null)?.e2aToken;
  return typeof token === 'string' && token !== '';
}

export function isAuthFrame(frame: unknown): frame is { type: 'auth'; token: string } {
  return (frame as { type?: unknown } | null)?.type === 'auth';
}
