import { createHash } from 'node:crypto';

/** The short name of a local channel; runs on different data folders never meet on one. */
export function channelName(key: string, root: string | undefined): string {
  return createHash('sha256')
    .update(`${root ?? ''}\0${key}`)
    .digest('hex')
    .slice(0, 16);
}
