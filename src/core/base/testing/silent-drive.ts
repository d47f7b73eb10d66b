import { execFileSync, spawnSync } from 'node:child_process';
import { closeSync, existsSync, openSync } from 'node:fs';

/** Mounting needs a right that few accounts have, and that containers often lack. */
export function canMount(): boolean {
  return existsSync('/dev/fuse') && spawnSync('unshare', ['--mount', 'true']).status === 0;
}

/**
 * Replaces a folder by a drive that never answers, as a network drive does whose server is gone. Returns a function that
 * brings the folder back.
 */
export function mountSilentDrive(folder: string): () => void {
  // The kernel sends each access to the process that has this device open, and waits for its reply.
  const device = openSync('/dev/fuse', 'r+');
  const options = 'fd=3,rootmode=40000,user_id=0,group_id=0';
  execFileSync('mount', ['-i', '-t', 'fuse', '-o', options, 'silent', folder], {
    stdio: ['ignore', 'ignore', 'inherit', device],
  });
  return () => {
    closeSync(device);
    execFileSync('umount', ['--lazy', folder]);
  };
}
