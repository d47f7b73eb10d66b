/*
 * Exchanges tickets: a valid access token yields a business credential, and that credential
 * together with a refresh token yields a new access token. Both paths compare the ticket's account
 * with the "x-uid" header. The tickets object issues and checks all of them, and the control sets
 * the credential's lifetime, the refusals and the response form.
 */
import { findAccount } from './accounts.ts';
import { type CloudModule, readJson, requestUrl, sendJson } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

const CREDENTIAL_PATHS = {
  create: '/credential/v1/create',
  gatewayToken: '/credential/v1/token',
};

/** The response has no expiry field, so clients assume this lifetime. */
const GATEWAY_TOKEN_SECONDS = 3600;

export interface CredentialControl {
  /**
   * Tests can shorten it to see a credential expire; the default of 7 × 24 × 3600 is 604,800
   * seconds.
   */
  credentialSeconds: number;
  /** Rejects every access token, as if all had been revoked. */
  refuseAccessTokens: boolean;
}

/**
 * Issues the business credential for the other cloud services, and renews access tokens for its holder. The alternate
 * dialect has other words for success and puts the credential elsewhere.
 */
export const credentialService = defineService({
  control: (): CredentialControl => ({ credentialSeconds: 7 * 24 * 3600, refuseAccessTokens: false }),
  addresses: ({ https }) => ({
    businessCredential: https + CREDENTIAL_PATHS.create,
    gatewayToken: https + CREDENTIAL_PATHS.gatewayToken,
  }),
  create: createCredentialService,
});

function createCredentialService({ tickets, control }: ServiceDeps<CredentialControl>): CloudModule {
  return {
    async handle(request, response) {
      const uid = request.headers['x-uid'];
      switch (requestUrl(request).pathname) {
        case CREDENTIAL_PATHS.create: {
          const body = await readJson(request);
          const token = tickets.check(request.headers.authorization?.replace(/^Bearer /, '') ?? '', 'access');
          // The token must belong to the account named in the header, so a valid token of another
          // user is refused as well.
          if (!token || control.refuseAccessTokens || findAccount(token.sub)?.uid !== uid) {
            sendJson(response, 401, { code: 'INVALID_ACCESS_TOKEN', message: 'The access token is not valid' });
          } else if (!body.deviceId || body.uid !== uid || !body.clientId) {
            // This refusal has HTTP status 200, so a client has to read the code in the body to
            // notice it.
            sendJson(response, 200, { code: 'INVALID_REQUEST', message: 'Device, uid or client is missing' });
          } else {
            const seconds = control.credentialSeconds;
            const credential = tickets.issue({ kind: 'credential', sub: token.sub, scope: token.scope }, seconds);
            // An absolute time in whole seconds, not a duration: 60 seconds issued at
            // 1,700,000,000 gives 1,700,000,060. The alternate dialect sends it as a string.
            const validTime = Math.floor(Date.now() / 1000) + seconds;
            sendJson(
              response,
              200,
              control.dialect === 'alternate'
                ? { code: 200, msg: 'OK', data: { credential, validTime: String(validTime) } }
                : { code: '0', credentialResult: { businessCredential: credential, validTime } },
            );
          }
          return true;
        }
        case CREDENTIAL_PATHS.gatewayToken: {
          const { refreshToken } = await readJson(request);
          // The credential has its own header here, and the refresh token comes in the body.
          const credential = tickets.check(String(request.headers.businesscredential), 'credential');
          const refresh = tickets.check(String(refreshToken), 'refresh');
          // Both tickets must name the same subject, so one user's credential cannot renew another
          // user's token.
          if (credential && refresh?.sub === credential.sub && findAccount(credential.sub)?.uid === uid) {
            // The new access token takes its scope from the refresh token, not from the
            // credential.
            const { sub, scope } = refresh;
            sendJson(response, 200, { token: tickets.issue({ kind: 'access', sub, scope }, GATEWAY_TOKEN_SECONDS) });
          } else {
            sendJson(response, 401, {
              code: 'INVALID_CREDENTIAL',
              desc: 'The credential or refresh token is not valid',
            });
          }
          return true;
        }
        default:
          return false;
      }
    },
  };
}
