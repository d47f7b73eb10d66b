import { operation, push } from './define.ts';

export const dock = {
  /** The files that are open in the window now; each change of one is pushed. */
  watchFiles: operation<(request: { paths: string[] }) => Promise<void>>(),

  fileChanged: push<{ path: string }>(),
};
