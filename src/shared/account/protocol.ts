/**
 * Values that the protocols of the account, credential, content-safety and billing services leave open. They were
 * chosen here and must be compared with the real services. docs/peers.md names the symptom of each wrong one.
 */

// Account

/** Makes the account service issue refresh tokens. */
export const OAUTH_ACCESS_TYPE = 'offline';
export const PKCE_METHOD = 'S256';

/** Errors of the token endpoint after which the same refresh token may work again. */
export const PASSING_OAUTH_ERRORS = ['temporarily_unavailable', 'server_error', 'slow_down'];

// Business credential

/** The status with which the credential service refuses the access token. */
export const ACCESS_TOKEN_REFUSED_STATUS = 401;

/** The field with the credential's expiry, in epoch seconds. */
export const CREDENTIAL_EXPIRY_FIELD = 'validTime';

// Content safety

/** Identifies this product to the service, in a header and in the checks of the agent's actions. */
export const RISK_BUSINESS_ID = 'pelvoDevu';
export const RISK_DEVICE_TYPE = 'pc';

/** Selects the service's check, in a header. */
export const TEXT_MODERATION_SKILL_ID = 'moderation-text';
export const FILE_MODERATION_SKILL_IDS = {
  image: 'moderation-image',
  video: 'moderation-video',
  audio: 'moderation-audio',
  file: 'moderation-file',
};

// Billing

/** The agent id under which the points service stores the premium membership. */
export const TAMSEL_PREMIUM_AGENT_ID = 'tamsel-premium';

/** SKU group of the free tier. */
export const FREE_BENEFIT_SKU_GROUP_ID = 'tamsel-free';
export const PRIVILEGE_DEVICE_TYPE = 'pc';

/** The page whose first content says whether the premium benefit is enabled. */
export const MEMBERSHIP_CONTROL_PAGE_TYPE = 'membership-control';
