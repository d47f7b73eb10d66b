import { useEffect, useState } from 'react';
import type { UpdateState } from '#shared/desktop/updates';
import { zarn } from '../bridge/zarn.ts';

/** The current update state, or undefined until it has loaded. */
export function useUpdateState(): UpdateState | undefined {
  const [state, setState] = useState<UpdateState>();
  useEffect(() => {
    let isOutdated = false;
    const unsubscribe = zarn.app.onUpdateChanged((next) => {
      isOutdated = true;
      setState(next);
    });
    zarn.app.getUpdateState().then(
      (answer) => !isOutdated && setState(answer),
      () => undefined,
    );
    return () => {
      isOutdated = true;
      unsubscribe();
    };
  }, []);
  return state;
}
