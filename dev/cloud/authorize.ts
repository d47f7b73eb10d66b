/*
 * Runs the browser side of an OAuth authorization code flow with PKCE. A GET shows the sign-in
 * page, and a POST to the same address, query included, carries the user's choice. Both are
 * validated first. Signing in stores a grant under a fresh random code in the map that the caller
 * passes, and the browser takes the code to the callback address. A cookie carries the chosen
 * account from one visit to the next.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { ACCOUNTS, type Account, findAccount } from './accounts.ts';
import { CLIENT } from './client.ts';
import { readForm, requestUrl, sendHtml } from './http.ts';
import { errorPage, signInPage } from './sign-in-page.ts';

/** The data behind an authorization code that hasn't been exchanged yet. */
export interface Grant {
  /** The account's subject ID. */
  sub: string;
  scope: string;
  redirectUri: string;
  codeChallenge: string;
}

/** Serves the pages where the user signs in and grants the requested scopes. */
export async function handleAuthorize(
  request: IncomingMessage,
  response: ServerResponse,
  grants: Map<string, Grant>,
): Promise<void> {
  const url = requestUrl(request);
  const query = url.searchParams;
  const error = validateRequest(query);
  // Errors are shown as a page and not sent to the redirect URI, which may be the very value that
  // failed. Past this point it equals the registered one, so the callback below is built from a
  // known address.
  if (error) return sendHtml(response, errorPage(error), 400);

  const scope = query.get('scope') ?? '';
  if (request.method !== 'POST') {
    return sendHtml(response, signInPage(rememberedAccount(request), scope.split(' ')));
  }

  const form = await readForm(request);
  const account = findAccount(form.get('account')) ?? ACCOUNTS[0];
  const redirectUri = query.get('redirect_uri') ?? '';
  const callback = new URL(redirectUri);
  callback.searchParams.set('state', query.get('state') ?? '');
  switch (form.get('choice')) {
    case 'other-account': {
      // Redirects back to this same page with the other account in the cookie, so the GET that
      // follows shows that one. If there is no other account, the current one stays.
      const other = ACCOUNTS.find(({ sub }) => sub !== account.sub) ?? account;
      return redirect(response, url.pathname + url.search, other);
    }
    case 'sign-in': {
      const code = randomBytes(24).toString('base64url');
      grants.set(code, { sub: account.sub, scope, redirectUri, codeChallenge: query.get('code_challenge') ?? '' });
      callback.searchParams.set('code', code);
      return redirect(response, callback.href, account);
    }
    // Any other choice, a missing one included, counts as a refusal.
    default:
      callback.searchParams.set('error', 'access_denied');
      callback.searchParams.set('error_description', 'The user refused');
      return redirect(response, callback.href, account);
  }
}

function validateRequest(query: URLSearchParams): string | undefined {
  if (query.get('client_id') !== CLIENT.clientId) return '未知的应用';
  if (query.get('redirect_uri') !== CLIENT.redirectUri) return '回调地址未登记';
  if (query.get('response_type') !== 'code') return '不支持的授权方式';
  if (query.get('code_challenge_method') !== 'S256' || !query.get('code_challenge')) return '缺少 PKCE 校验';
  const known = `${CLIENT.userScope} ${CLIENT.skillScope}`.split(' ');
  // An empty scope splits into one empty string, which is not a known scope, so it is rejected
  // too.
  const asked = (query.get('scope') ?? '').split(' ');
  return asked.every((scope) => known.includes(scope)) ? undefined : '申请的权限不存在';
}

const COOKIE = 'quendra_account';

/** Returns the account last used in this browser. */
function rememberedAccount(request: IncomingMessage): Account {
  const sub = new RegExp(`${COOKIE}=([^;]*)`).exec(request.headers.cookie ?? '')?.[1];
  return findAccount(sub) ?? ACCOUNTS[0];
}

function redirect(response: ServerResponse, location: string, account: Account): void {
  const cookie = `${COOKIE}=${account.sub}; Path=/oauth2; Max-Age=2592000; HttpOnly; SameSite=Lax`;
  response.writeHead(302, { Location: location, 'Set-Cookie': cookie }).end();
}
