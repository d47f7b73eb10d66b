import { debugSetting } from '#core/base';

export type E2aTransportMode = 'stdio' | 'ws';

/** The WebSocket link has no authentication, so only development builds offer it. */
export function e2aTransportMode(): E2aTransportMode {
  return debugSetting('E2A_TRANSPORT') === 'ws' ? 'ws' : 'stdio';
}
