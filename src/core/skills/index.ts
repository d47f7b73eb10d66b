export {
  buildMarketHeaders,
  callWithMarketAuth,
  resolveMarketAuth,
  type MarketAccount,
  type MarketAuth,
} from './market-auth.ts';
export { terminalInfo } from './terminal-info.ts';
export { tryTwice } from './try-twice.ts';
