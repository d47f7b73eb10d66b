/*
 * Plays both sides of a device-code sign-in. A client requests a code and polls for a token, while
 * a web page moves that code from waiting through scanned to a chosen account. Both sides meet in
 * one in-memory map, keyed by the device code and searched by user code for the page. A poll that
 * finds an account exchanges it for an access token, and that works once per code.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { DRIVE_AUTH_PATHS } from '#shared/drive/protocol';
import { ACCOUNTS, type Account, findAccount } from '../accounts.ts';
import { type CloudModule, readForm, requestUrl, sendHtml, sendJson } from '../http.ts';
import { errorPage, standInPage } from '../sign-in-page.ts';
import type { TicketIssuer } from '../tickets.ts';
import type { DriveControl } from './control.ts';

const DRIVE_CLIENT = { id: 'pelvodevu-drive', secret: 'development-drive-secret' };
const POLL_SECONDS = 1;
const CODE_SECONDS = 300;
/**
 * The keys double as the states of a code, so a state can be looked up here directly to answer a
 * poll. Two of them are never stored: "unknown" stands for a missing entry and "expired" is worked
 * out from the clock.
 */
const SUB_ERRORS = { unknown: 20404, expired: 20406, used: 20407, waiting: 20411, scanned: 20412, refused: 20414 };

interface DeviceCode {
  userCode: string;
  scope: string;
  expiresAt: number;
  /** An account, once the user has confirmed. */
  state: keyof typeof SUB_ERRORS | Account;
}

/** The variables with which the app authorizes the drive by QR code. */
export function driveAuthEnvironment(origin: string): Record<string, string> {
  return {
    CLOUD_DRIVE_AUTH_HOSTNAME: origin,
    CLOUD_DRIVE_SERVICE_HOSTNAME: origin,
    CLOUD_DRIVE_CLIENT_ID: DRIVE_CLIENT.id,
    CLOUD_DRIVE_CLIENT_SECRET: DRIVE_CLIENT.secret,
  };
}

/** The drive's device-code authorization. Its page plays the phone that scans the QR code. */
export function createDeviceAuth(tickets: TicketIssuer, control: () => DriveControl['auth']): CloudModule {
  // Entries are never removed, so a used or expired code still gets its own error instead of
  // "unknown". Insertion order matters too, because the page looks for the newest code.
  const codes = new Map<string, DeviceCode>();

  function issue(form: URLSearchParams, host: string | undefined, response: ServerResponse): void {
    if (form.get('client_id') !== DRIVE_CLIENT.id) return refuse(response, 20002, 'invalid client_id');
    const deviceCode = `drive-device-${randomUUID()}`;
    const userCode = randomBytes(4).toString('hex').toUpperCase();
    codes.set(deviceCode, {
      userCode,
      scope: form.get('scope') ?? '',
      expiresAt: Date.now() + CODE_SECONDS * 1000,
      state: 'waiting',
    });
    // The address is built from the request's Host header, so the page is reached under the same
    // host and port as this request.
    const page = `http://${host}${DRIVE_AUTH_PATHS.page}`;
    sendJson(response, 200, {
      device_code: deviceCode,
      user_code: userCode,
      verification_url: page,
      interval: POLL_SECONDS,
      expire_in: CODE_SECONDS,
    });
  }

  function poll(form: URLSearchParams, response: ServerResponse): void {
    const isKnown = form.get('client_id') === DRIVE_CLIENT.id && form.get('client_secret') === DRIVE_CLIENT.secret;
    if (!isKnown || form.get('grant_type') !== 'device_code')
      return refuse(response, 20002, 'invalid client or grant type');
    const code = codes.get(form.get('code') ?? '');
    if (!code) return refuse(response, SUB_ERRORS.unknown, 'device code unknown');
    // Expiry outranks the stored state: a code confirmed in time but polled after its 300 seconds
    // yields no token.
    const state = code.expiresAt > Date.now() ? code.state : 'expired';
    if (typeof state === 'string')
      return refuse(response, SUB_ERRORS[state], state === 'waiting' ? 'user code not scan' : `device code ${state}`);
    // Marked before the token is issued, so a second poll with the same code gets the "used"
    // error.
    code.state = 'used';
    // Read at each poll, so a changed lifetime applies to the next token, not to those already
    // issued.
    const { tokenSeconds } = control();
    const token = tickets.issue({ kind: 'access', sub: state.sub, scope: code.scope }, tokenSeconds);
    sendJson(response, 200, {
      access_token: token,
      expires_in: tokenSeconds,
      open_id: state.openid,
      scope: code.scope,
      token_type: 'Bearer',
    });
  }

  /** Without a user code, the page takes the newest one, as a phone held up to the screen would. */
  async function servePage(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const form = await readForm(request);
    const userCode = form.get('user_code') ?? requestUrl(request).searchParams.get('user_code');
    // Without a user code the newest entry is taken whatever its state. If that one is already
    // used, the page answers 404 and does not fall back to an older code that still waits.
    const code = [...codes.values()].findLast((candidate) => !userCode || candidate.userCode === userCode);
    const isOpen = code && code.expiresAt > Date.now() && (code.state === 'waiting' || code.state === 'scanned');
    if (!isOpen) return sendHtml(response, errorPage('没有等待扫描的二维码'), 404);
    const choice = form.get('choice');
    // A request without a choice changes nothing and just shows the current step. Confirming also
    // works straight from "waiting", and an account that isn't found falls back to the first one.
    if (choice === 'scan') code.state = 'scanned';
    else if (choice === 'refuse') code.state = 'refused';
    else if (choice === 'confirm') code.state = findAccount(form.get('account')) ?? ACCOUNTS[0];
    sendHtml(response, standInPage(`<h1>授权云空间</h1>${pageContent(code)}`, '手机扫码'));
  }

  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      if (pathname === DRIVE_AUTH_PATHS.deviceCode) issue(await readForm(request), request.headers.host, response);
      else if (pathname === DRIVE_AUTH_PATHS.token) poll(await readForm(request), response);
      else if (pathname === DRIVE_AUTH_PATHS.page) await servePage(request, response);
      else return false;
      return true;
    },
  };
}

/**
 * The status and main error are the same for each refusal, so a client has to tell them apart by
 * sub_error.
 */
function refuse(response: ServerResponse, subError: number, description: string): void {
  sendJson(response, 400, { error: 1101, sub_error: subError, error_description: description });
}

function pageContent({ state, userCode }: DeviceCode): string {
  if (state !== 'waiting' && state !== 'scanned')
    return `<p>${state === 'refused' ? '已取消授权' : '已授权'}，可以回到电脑了。</p>`;
  const accounts = ACCOUNTS.map(({ sub, nickname }) => `<option value="${sub}">${nickname}</option>`).join('');
  const controls =
    state === 'waiting'
      ? '<button id="scan" class="primary" name="choice" value="scan">扫码</button>'
      : `<label>账号 <select name="account">${accounts}</select></label>
        <button id="confirm" class="primary" name="choice" value="confirm">确认授权</button>
        <button id="refuse" name="choice" value="refuse">取消</button>`;
  // The hidden user code ties the following posts to this entry, even if a newer code is issued
  // while the page is open.
  return `<p>用户码 ${userCode}</p><form method="post"><input type="hidden" name="user_code" value="${userCode}">${controls}</form>`;
}
