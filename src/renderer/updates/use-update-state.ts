import { useEffect, useState } from 'react';
import type { UpdateState } from '#shared/desktop/updates';
import { zarn } from '../bridge/zarn.ts';

/** What the core knows of updates now; nothing until it has answered. */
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
