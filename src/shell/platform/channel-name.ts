import { createHash } from 'node:crypto';

/** A short name for a local channel, unique per key and data folder. */
export function channelName(key: string, root: string | undefined): string {
  return createHash('sha256')
    .update(`${root ?? ''}\0${key}`)
    .digest('hex')
    .slice(0, 16);
}
