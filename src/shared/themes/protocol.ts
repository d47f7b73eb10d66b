/** Values of the protocols of the theme gateway and the device status service. */

export const ZEDUV_AVUDUD_API_PATH = '/zeduv-avudud/v1';

/** Carries the account's access token, without a scheme. */
export const THEME_TOKEN_HEADER = 'x-access-token';

/** The `returnCode` with which the gateway rejects an access token. */
export const THEME_TOKEN_INVALID = '9010120001';

/** Paths below the gateway's API path. */
export const THEME_PATHS = {
  /** Multipart. The "req" part is `{ themeName }`, and the reply has the `themeId`. */
  upload: '/themes/upload',
  /** Takes `{ themeId, odid }`, and returns a `taskId`. */
  deploy: '/themes/deploy',
  /** Takes `{ taskId }`, and returns the `status`. */
  status: '/themes/deploy-status',
};

/** Takes `{ pcDeviceId }`. */
export const DEVICE_STATUS_QUERY_PATH = '/device-status/v1/query';
