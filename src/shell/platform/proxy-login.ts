/** The ways to log in to a proxy with an account of Windows. */
export type ProxyLoginMethod = 'Negotiate' | 'NTLM';

export interface ProxyAccount {
  username: string;
  password: string;
}

/** One login, which belongs to one connection. */
export interface ProxyLogin {
  /** Returns the token to send, at first without a challenge of the proxy. Rejects if Windows refuses. */
  next(challenge?: Buffer): Promise<Buffer>;
  end(): void;
}

/** By default, logs in the user who is signed in to Windows. */
export type StartProxyLogin = (method: ProxyLoginMethod, proxyHost: string, account?: ProxyAccount) => ProxyLogin;
