/**
 * The code of an error that the account or credential service caused. It usually passes; if the sign-in was refused,
 * the window asks for a new one anyway.
 */
export const ACCOUNT_UNAVAILABLE = 'ACCOUNT_UNAVAILABLE';

export const ACCOUNT_UNAVAILABLE_TEXT = '账号服务暂时不可用，请稍后重试';
export const SIGN_IN_EXPIRED_TEXT = '登录状态已过期，请重新登录';
