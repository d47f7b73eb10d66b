import { createHash } from 'node:crypto';
import type { PlatformPath } from 'node:path';
import { CRON_WORKSPACE_NAME_PREFIX, WORKSPACE_AGENT_ID_PREFIX } from '#shared/files/workspace';
import { twoDigits } from '#shared/lib/format-time';

/** Compares folder paths by the platform's rules. */
export class FolderRules {
  readonly path: PlatformPath;

  constructor(path: PlatformPath) {
    this.path = path;
  }

  /** Returns a canonical key that is equal for all spellings of a path. */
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
    return (
      relative !== '' &&
      relative !== '..' &&
      !relative.startsWith(`..${this.path.sep}`) &&
      !this.path.isAbsolute(relative)
    );
  }

  isRoot(folder: string): boolean {
    const resolved = this.path.resolve(folder);
    return resolved === this.path.parse(resolved).root;
  }

  /** Whether the folder is a whole drive. The top folder of a network share is not, but "\\?\C:\" is. */
  isDrive(folder: string): boolean {
    return this.isRoot(folder) && !/^\\\\[^?.]/.test(this.path.resolve(folder));
  }

  /** Whether the target is one of the roots or inside one. */
  isPathUnderRoots(target: string, roots: string[]): boolean {
    return roots.some((root) => root.trim() !== '' && (this.same(target, root) || this.isInside(target, root)));
  }

  workspaceId(folder: string): string {
    return WORKSPACE_AGENT_ID_PREFIX + createHash('sha256').update(this.key(folder)).digest('hex').slice(0, 16);
  }
}

/** Converts a Windows path to the `/mnt/<drive>/…` form that the agent uses for mounted drives. */
export function windowsToRuntimeHost(folder: string): string {
  const drive = /^([A-Za-z]):[\\/]/.exec(folder.trim());
  if (!drive) return folder;
  return `/mnt/${drive[1]!.toLowerCase()}/${folder.trim().slice(3).replaceAll('\\', '/')}`;
}

/** YYYYMMDDHHmmss in local time. */
export function formatTaskFolder(time: number): string {
  return localTimeParts(time).join('');
}

export function formatCronWorkspaceName(createdAt: number): string {
  return CRON_WORKSPACE_NAME_PREFIX + localTimeParts(createdAt).join('-');
}

/** Returns the parts from year to second. An invalid time falls back to now. */
function localTimeParts(time: number): string[] {
  const date = Number.isNaN(new Date(time).getTime()) ? new Date() : new Date(time);
  const parts = [date.getMonth() + 1, date.getDate(), date.getHours(), date.getMinutes(), date.getSeconds()];
  return [String(date.getFullYear()), ...parts.map(twoDigits)];
}
