import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { ACCOUNTS, type Account, findAccount } from './accounts.ts';
import { CLIENT } from './client.ts';
import { readForm, requestUrl } from './http.ts';
import { faultPage, signInPage } from './sign-in-page.ts';

/** What a code stands for until it is exchanged. */
export interface Grant {
  /** The account. */
  sub: string;
  scope: string;
  redirectUri: string;
  codeChallenge: string;
}

/** The pages on which an account's owner signs in and grants the application its scopes. */
export async function handleAuthorize(
  request: IncomingMessage,
  response: ServerResponse,
  grants: Map<string, Grant>,
): Promise<void> {
  const url = requestUrl(request);
  const query = url.searchParams;
  const fault = findFault(query);
  if (fault) return sendPage(response, 400, faultPage(fault));

  const scope = query.get('scope') ?? '';
  if (request.method !== 'POST') {
    return sendPage(response, 200, signInPage(rememberedAccount(request), scope.split(' ')));
  }

  const form = await readForm(request);
  const account = findAccount(form.get('account')) ?? ACCOUNTS[0];
  const redirectUri = query.get('redirect_uri') ?? '';
  const answer = new URL(redirectUri);
  answer.searchParams.set('state', query.get('state') ?? '');
  switch (form.get('choice')) {
    case 'other-account': {
      const other = ACCOUNTS.find(({ sub }) => sub !== account.sub) ?? account;
      return redirect(response, url.pathname + url.search, other);
    }
    case 'sign-in': {
      const code = randomBytes(24).toString('base64url');
      grants.set(code, { sub: account.sub, scope, redirectUri, codeChallenge: query.get('code_challenge') ?? '' });
      answer.searchParams.set('code', code);
      return redirect(response, answer.href, account);
    }
    default:
      answer.searchParams.set('error', 'access_denied');
      answer.searchParams.set('error_description', 'The user refused');
      return redirect(response, answer.href, account);
  }
}

function findFault(query: URLSearchParams): string | undefined {
  if (query.get('client_id') !== CLIENT.clientId) return '未知的应用';
  if (query.get('redirect_uri') !== CLIENT.redirectUri) return '回调地址未登记';
  if (query.get('response_type') !== 'code') return '不支持的授权方式';
  if (query.get('code_challenge_method') !== 'S256' || !query.get('code_challenge')) return '缺少 PKCE 校验';
  const known = `${CLIENT.userScope} ${CLIENT.skillScope}`.split(' ');
  const asked = (query.get('scope') ?? '').split(' ');
  return asked.every((scope) => known.includes(scope)) ? undefined : '申请的权限不存在';
}

const COOKIE = 'quendra_account';

/** The account that this browser used last. */
function rememberedAccount(request: IncomingMessage): Account {
  const sub = new RegExp(`${COOKIE}=([^;]*)`).exec(request.headers.cookie ?? '')?.[1];
  return findAccount(sub) ?? ACCOUNTS[0];
}

function redirect(response: ServerResponse, location: string, account: Account): void {
  const cookie = `${COOKIE}=${account.sub}; Path=/oauth2; HttpOnly; SameSite=Lax`;
  response.writeHead(302, { Location: location, 'Set-Cookie': cookie }).end();
}

function sendPage(response: ServerResponse, status: number, html: string): void {
  response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' }).end(html);
}
