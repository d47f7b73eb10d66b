import { operation, push } from './define.ts';

export const dock = {
  /** Replaces the set of watched files. Each change is pushed as `fileChanged`. */
  watchFiles: operation<(request: { paths: string[] }) => Promise<void>>(),
  /** Restores or removes the skills that come with a plug-in. */
  setPluginEnabled:
    operation<
      (request: {
        id: string;
        enabled: boolean;
        skills: string[];
      }) => Promise<{ ok: true } | { ok: false; error: string }>
    >(),

  fileChanged: push<{ path: string }>(),
};
