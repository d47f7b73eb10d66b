import type { UpdateState } from '#shared/desktop/updates';
import { useBridgeValue } from '../bridge/use-bridge-value.ts';
import { zarn } from '../bridge/zarn.ts';

/** The current update state, or undefined until it has loaded. */
export function useUpdateState(): UpdateState | undefined {
  return useBridgeValue(zarn.app.getUpdateState, zarn.app.onUpdateChanged);
}
