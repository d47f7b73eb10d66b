import { operation } from './define.ts';

export const tracking = {
  /** Sends a form-encoded analytics report, unless the user has switched analytics off. Failures are ignored. */
  report: operation<(body: string) => Promise<void>>(),
};
