import type { MouseEvent } from 'react';

/** For a button that looks the same after its first click but then means something else, or would do it twice. */
export const ignoreSecondClick =
  (action: () => void) =>
  ({ detail }: MouseEvent): void => {
    if (detail < 2) action();
  };
