import type { MouseEvent } from 'react';

/** For a button whose place something else takes on the first click of a double-click, which would get the second. */
export const ignoreSecondClick =
  (action: () => void) =>
  ({ detail }: MouseEvent): void => {
    if (detail < 2) action();
  };
