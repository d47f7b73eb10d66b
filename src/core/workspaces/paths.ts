import { createHash } from 'node:crypto';
import type { PlatformPath } from 'node:path';
import { WORKSPACE_AGENT_ID_PREFIX } from '#shared/workspace';

/** Folders compared as the system compares them. */
export class FolderRules {
  readonly path: PlatformPath;

  constructor(path: PlatformPath) {
    this.path = path;
  }

  /** One text for every way to write the same folder. */
  key(folder: string): string {
    const resolved = this.path.resolve(folder);
    const bare = resolved.length > this.path.parse(resolved).root.length ? resolved.replace(/[\\/]+$/, '') : resolved;
    return this.path.sep === '\\' ? bare.toLowerCase() : bare;
  }

  same(a: string, b: string): boolean {
    return this.key(a) === this.key(b);
  }

  /** Strictly inside: a folder is not inside itself. */
  isInside(folder: string, root: string): boolean {
    const relative = this.path.relative(this.key(root), this.key(folder));
    return relative !== '' && relative !== '..' && !relative.startsWith(`..${this.path.sep}`) && !this.path.isAbsolute(relative);
  }

  isRoot(folder: string): boolean {
    const resolved = this.path.resolve(folder);
    return resolved === this.path.parse(resolved).root;
  }

  workspaceId(folder: string): string {
    return WORKSPACE_AGENT_ID_PREFIX + createHash('sha256').update(this.key(folder)).digest('hex').slice(0, 16);
  }
}

/** The folder as the agent names it when it sees the drives mounted. */
export function windowsToRuntimeHost(folder: string): string {
  const drive = /^([A-Za-z]):[\\/]/.exec(folder.trim());
  if (!drive) return folder;
  return `/mnt/${drive[1]!.toLowerCase()}/${folder.trim().slice(3).replaceAll('\\', '/')}`;
}

/** YYYYMMDDHHmmss in local time. */
export function formatTaskFolder(time: number): string {
  const date = new Date(time);
  const two = (value: number) => String(value).padStart(2, '0');
  return (
    String(date.getFullYear()) +
    [date.getMonth() + 1, date.getDate(), date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join('')
  );
}
