import type { MouseEvent } from 'react';

/** For a double click on a folder: its second click would open whatever the folder shows at that place. */
export const ignoreSecondClick =
  (action: () => void) =>
  ({ detail }: MouseEvent): void => {
    if (detail < 2) action();
  };
