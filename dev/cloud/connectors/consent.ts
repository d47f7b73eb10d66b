/*
 * Decides an authorization request and returns the outcome to the client through a redirect to its
 * loopback callback. In "ask" mode a first request gets the form, and the submitted choice comes
 * back as a POST to the same URL; other modes redirect right away.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { readForm, requestUrl, sendHtml } from '../http.ts';
import { errorPage, standInPage } from '../sign-in-page.ts';
import type { OAuthControl } from './control.ts';

export interface Consent {
  service: string;
  mode: OAuthControl['consent'];
  offersPartial?: boolean;
  /**
   * Called only when the redirect carries a code, so an implementation may record the grant here.
   */
  issueCode(): string;
}

/** Asks the user, then sends the browser to the request's "redirect_uri" with a code or an error. */
export async function serveConsent(
  consent: Consent,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const query = requestUrl(request).searchParams;
  const redirectUri = query.get('redirect_uri') ?? '';
  if (!/^http:\/\/127\.0\.0\.1:\d{1,5}\/callback$/.test(redirectUri))
    return sendHtml(response, errorPage('回调地址无效'), 400);

  const choice = request.method === 'POST' ? (await readForm(request)).get('choice') : consent.mode;
  if (choice === 'ask') return sendHtml(response, consentForm(consent.service, consent.offersPartial));
  const result = new URLSearchParams(choice === 'deny' ? { error: 'access_denied' } : { code: consent.issueCode() });
  result.set('state', query.get('state') ?? '');
  if (choice === 'partial') result.set('partial', '1');
  response.writeHead(302, { Location: `${redirectUri}?${result}` }).end();
}

/**
 * The form has no action, so the browser posts to the current URL and keeps the query with
 * "redirect_uri" and "state".
 */
export function consentForm(service: string, offersPartial = false): string {
  const form = `<h1>连接${service}</h1><p>PelvoDevu 申请读写你在${service}中的内容。</p>
    <form method="post">
      <button id="allow" class="primary" name="choice" value="allow">同意授权</button>
      ${offersPartial ? '<button id="partial" name="choice" value="partial">只授予部分权限</button>' : ''}
      <button id="deny" name="choice" value="deny">拒绝</button>
    </form>`;
  return standInPage(form, service);
}
