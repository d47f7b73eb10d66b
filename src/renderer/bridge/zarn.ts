import type { ZarnApi } from '#shared/bridge/contract';
import { UserCalls, createBridgeClient } from './client.ts';

const NO_CORE = 'PelvoDevu 没有完全启动，请退出后重新打开';

export const userCalls = new UserCalls();
/** The bridge client that the whole renderer uses. */
export const zarn = createBridgeClient(exposedApi(), userCalls);

function exposedApi(): ZarnApi {
  const { zarn: api } = globalThis as { zarn?: ZarnApi };
  if (api) return api;
  // The interface cannot work without the core, so show a notice and stop.
  const notice = document.createElement('p');
  notice.setAttribute('role', 'alert');
  notice.textContent = NO_CORE;
  document.body.replaceChildren(notice);
  throw new Error(NO_CORE);
}
