import { createHash, randomUUID } from 'node:crypto';
import { type Reply, type Request, json } from './server.ts';

export interface User {
  sub: string;
  openid: string;
  uid: string;
  nickname: string;
}

/** Makes the tokens, so that services outside this folder can check them too. */
export interface Tokens {
  access(user: User): string;
  credential(user: User): string;
}

/**
 * The account service and the credential service. The grants name no scopes, so what was asked for counts as granted.
 * Access tokens expire at once, and the credential has no expiry.
 */
export class AccountPeer {
  /** Who signs in next, and whose requests are answered. */
  user: User;
  readonly #tokens: Tokens;
  readonly #challenges = new Map<string, string>();
  readonly #refreshTokens = new Set<string>();
  readonly counts = { refreshed: 0, credentials: 0 };

  constructor(user: User, tokens: Tokens) {
    this.user = user;
    this.#tokens = tokens;
  }

  /** The pages on which the user signs in. They are opened in a browser. */
  readonly pages = {
    '/sign-in': ({ query }: Request): Reply => ({
      headers: { 'content-type': 'text/html; charset=utf-8' },
      body: `<!doctype html><title>登录</title><a id="sign-in" href="/allow?${query.toString().replaceAll('&', '&amp;')}">允许</a>`,
    }),
    '/allow': ({ query }: Request): Reply => {
      const code = `${randomUUID()}/+=&`;
      this.#challenges.set(code, query.get('code_challenge')!);
      const target = new URL(query.get('redirect_uri')!);
      target.search = new URLSearchParams({ state: query.get('state')!, iss: 'peer', code }).toString();
      return { status: 303, headers: { location: target.href } };
    },
  };

  readonly requests = {
    '/token': ({ body }: Request): Reply => {
      const form = new URLSearchParams(body);
      return form.get('grant_type') === 'refresh_token' ? this.#refresh(form) : this.#exchange(form);
    },
    '/who': ({ body }: Request): Reply => {
      if (new URLSearchParams(body).get('open_id') !== this.user.openid) return json({ error_code: 7 });
      return { body: `{"error": null, "uid" : ${this.user.uid}, "client_id": "x"}` };
    },
    '/credential': ({ headers }: Request): Reply => {
      if (!headers.authorization?.startsWith('Bearer ')) return json({ code: 'DENIED', msg: 'no token' }, 401);
      this.counts.credentials++;
      return json(
        { code: 'SUCCESS', credentialResult: null, data: { credential: this.#tokens.credential(this.user) } },
        201,
      );
    },
    '/renew': ({ body }: Request): Reply => {
      const { refreshToken } = JSON.parse(body) as { refreshToken: string };
      if (!this.#refreshTokens.has(refreshToken)) return json({ code: 40, desc: 'unknown token' }, 400);
      this.counts.refreshed++;
      return json({ token: ` ${this.#tokens.access(this.user)}\n` });
    },
  };

  #exchange(form: URLSearchParams): Reply {
    const code = form.get('code')!;
    const challenge = createHash('sha256').update(form.get('code_verifier')!).digest('base64url');
    if (this.#challenges.get(code) !== challenge) return json({ error: 'invalid_grant' }, 400);
    this.#challenges.delete(code);
    return json({ id_token: this.#idToken(), ...this.#issue() });
  }

  #refresh(form: URLSearchParams): Reply {
    if (!this.#refreshTokens.has(form.get('refresh_token')!)) return json({ error: 12, sub_error: 3 }, 400);
    this.counts.refreshed++;
    return json(this.#issue());
  }

  #issue(): object {
    const refreshToken = randomUUID();
    this.#refreshTokens.add(refreshToken);
    return { access_token: this.#tokens.access(this.user), refresh_token: refreshToken, expires_in: '1' };
  }

  /** The audience is a list, as OpenID Connect allows, and the user has only a display name. */
  #idToken(): string {
    const { sub, openid, nickname } = this.user;
    const claims = { display_name: nickname, aud: ['someone', 'else'], openid, exp: '1', sub };
    return ['e30', Buffer.from(JSON.stringify(claims)).toString('base64url'), 'c2lnbmVk'].join('.');
  }
}
