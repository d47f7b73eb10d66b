import type { UpdateState } from '#shared/desktop/updates';
import { singleFlight } from '#shared/lib/async';
import { useBridgeValue } from '../bridge/use-bridge-value.ts';
import { zarn } from '../bridge/zarn.ts';

/** One request for all that the window shows when it opens. */
const read = singleFlight(zarn.app.getUpdateState);

/** The current update state, or undefined until it has loaded. */
export function useUpdateState(): UpdateState | undefined {
  return useBridgeValue(read, zarn.app.onUpdateChanged);
}
