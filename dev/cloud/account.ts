/*
 * Signs users in and hands out tokens for the development cloud. The authorize path fills a map of
 * grants, the token path trades a grant's code or a refresh token for new tokens, and the
 * token-info path turns an access token into the account's uid. Tokens are issued and checked by
 * the shared tickets object; only open grants and spent refresh tokens are remembered here, in
 * memory, so a restart forgets both. Requests for other paths are left unanswered and reported as
 * not handled.
 */
import { createHash } from 'node:crypto';
import { findAccount } from './accounts.ts';
import { type Grant, handleAuthorize } from './authorize.ts';
import { CLIENT } from './client.ts';
import { type CloudModule, readForm, requestUrl, sendJson } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';
import type { Ticket } from './tickets.ts';

const ACCOUNT_PATHS = {
  authorize: '/oauth2/v3/authorize',
  token: '/oauth2/v3/token',
  tokenInfo: '/oauth2/v3/token-info',
};

const ACCESS_TOKEN_SECONDS = 3600;
const REFRESH_TOKEN_SECONDS = 180 * 24 * 3600;

/**
 * The part that a grant and a refresh ticket have in common, which lets both flows share the
 * issuing functions.
 */
type Holder = Pick<Ticket, 'sub' | 'scope'>;

export interface AccountControl {
  /** Each refresh issues a new refresh token and invalidates the old one. */
  rotateRefreshTokens: boolean;
}

/**
 * Sign-in service: OAuth 2.0 authorization codes with PKCE, refresh tokens and uid lookup. The alternate dialect names
 * fewer scopes than it grants, leaves out optional fields and sends numbers as text.
 */
export const accountService = defineService({
  control: (): AccountControl => ({ rotateRefreshTokens: false }),
  addresses: ({ http, https }) => ({
    authorize: http + ACCOUNT_PATHS.authorize,
    token: https + ACCOUNT_PATHS.token,
    tokenInfo: https + ACCOUNT_PATHS.tokenInfo,
  }),
  create: createAccountService,
});

function createAccountService({ tickets, control }: ServiceDeps<AccountControl>): CloudModule {
  // Keyed by authorization code. The authorize handler receives this map, and exchangeCode takes
  // entries out.
  const grants = new Map<string, Grant>();
  const spentRefreshTokens = new Set<string>();

  function exchangeCode(form: URLSearchParams): object {
    const code = form.get('code') ?? '';
    const grant = grants.get(code);
    // Removed before the checks, so one attempt uses up the code, even an attempt with a wrong
    // verifier or redirect URI.
    grants.delete(code);
    // PKCE: the client gave this hash when it asked for the code and now proves itself with the
    // text behind it. A missing verifier is hashed as empty text and goes through the same
    // comparison.
    const challenge = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url');
    if (!grant) return oauthError('invalid_grant', 'The code is unknown or was used before');
    if (grant.codeChallenge !== challenge) return oauthError('invalid_grant', 'The code verifier does not match');
    if (grant.redirectUri !== form.get('redirect_uri')) return oauthError('invalid_grant', 'The redirect URI differs');
    return { ...issueTokens(grant), ...issueRefreshToken(grant) };
  }

  function refresh(form: URLSearchParams): object {
    const ticket = tickets.check(form.get('refresh_token') ?? '', 'refresh');
    if (!ticket || spentRefreshTokens.has(ticket.id))
      return oauthError('invalid_grant', 'The refresh token is not valid');
    // Without rotation the answer has no refresh_token, and the client goes on using the one it
    // has.
    if (!control.rotateRefreshTokens) return issueTokens(ticket);
    // From here on the old token is refused: presenting it a second time gives invalid_grant,
    // although the ticket itself has not expired.
    spentRefreshTokens.add(ticket.id);
    return { ...issueTokens(ticket), ...issueRefreshToken(ticket) };
  }

  function issueRefreshToken({ sub, scope }: Holder): object {
    return { refresh_token: tickets.issue({ kind: 'refresh', sub, scope }, REFRESH_TOKEN_SECONDS) };
  }

  function issueTokens({ sub, scope }: Holder): object {
    const account = findAccount(sub);
    // JWT times count in seconds, not in the milliseconds of Date.now().
    const now = Math.floor(Date.now() / 1000);
    const accessToken = tickets.issue({ kind: 'access', sub, scope }, ACCESS_TOKEN_SECONDS);
    // Here expires_in is the text "3600", the ID token has no issuer, audience or times, and the
    // scope reads "openid" although the access ticket carries the full scope.
    if (control.dialect === 'alternate') {
      return {
        id_token: tickets.sign({ openid: account?.openid, sub, display_name: account?.nickname }),
        access_token: accessToken,
        expires_in: String(ACCESS_TOKEN_SECONDS),
        scope: 'openid',
      };
    }
    return {
      access_token: accessToken,
      expires_in: ACCESS_TOKEN_SECONDS,
      scope,
      token_type: 'Bearer',
      id_token: tickets.sign({
        sub,
        openid: account?.openid,
        aud: CLIENT.clientId,
        iss: 'quendra',
        iat: now,
        exp: now + ACCESS_TOKEN_SECONDS,
        nickname: account?.nickname,
        display_name: account?.nickname,
      }),
    };
  }

  return {
    async handle(request, response) {
      switch (requestUrl(request).pathname) {
        case ACCOUNT_PATHS.authorize:
          await handleAuthorize(request, response, grants);
          return true;
        case ACCOUNT_PATHS.token: {
          const form = await readForm(request);
          const isKnown = form.get('client_id') === CLIENT.clientId;
          const exchange = { authorization_code: exchangeCode, refresh_token: refresh }[form.get('grant_type') ?? ''];
          const result =
            isKnown && exchange ? exchange(form) : oauthError('invalid_request', 'Unknown client or grant type');
          // The flows return errors as plain objects instead of throwing, so the error key alone
          // decides the status. A successful answer must never contain that key.
          sendJson(response, 'error' in result ? 400 : 200, result);
          return true;
        }
        case ACCOUNT_PATHS.tokenInfo: {
          const form = await readForm(request);
          // An unusable token yields no ticket, hence no sub and no account, and the request ends
          // as invalid_token below.
          const account = findAccount(tickets.check(form.get('access_token') ?? '', 'access')?.sub);
          const isValidRequest =
            account && form.get('svc') === 'quendra.oauth2.user.getTokenInfo' && form.get('open_id') === account.openid;
          // Built by hand, because the uid is a JSON number that may exceed the safe integer range.
          const uid = control.dialect === 'alternate' ? `"${account?.uid}"` : account?.uid;
          // Both outcomes have status 200, so a client must look into the body, unlike on the
          // token path, where errors get 400.
          if (isValidRequest) sendJson(response, 200, `{"uid":${uid}}`);
          else sendJson(response, 200, oauthError('invalid_token', 'The access token is not valid'));
          return true;
        }
        default:
          return false;
      }
    },
  };
}

function oauthError(error: string, description: string) {
  return { error, error_description: description };
}
