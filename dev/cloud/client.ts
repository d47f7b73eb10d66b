/** The desktop app's client registration with the account service. */
export const CLIENT = {
  clientId: 'pelvodevu-desktop',
  redirectUri: 'http://127.0.0.1:28765/oauth2/callback',
  userScope: 'openid profile cloud',
  skillScope: 'openid skill',
};
