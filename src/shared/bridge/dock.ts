import { operation, push } from './define.ts';

export const dock = {
  /** Replaces the set of watched files. Each change is pushed as `fileChanged`. */
  watchFiles: operation<(request: { paths: string[] }) => Promise<void>>(),

  fileChanged: push<{ path: string }>(),
};
