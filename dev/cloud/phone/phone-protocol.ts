export const PHONE_PATHS = { page: '/phone', socket: '/phone/socket' };

/** A computer that is online, as the phone sees it. */
export interface Computer {
  deviceId: string;
  name: string;
  allowMobileConnect: boolean;
}
