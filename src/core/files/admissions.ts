import { requireDrive, realPath } from '#core/base';
import { type FolderRules, isReallyUnderRoots } from '#core/workspaces';

/** Decides which files may be uploaded: those in the user's folders, and those the user picked. */
export class UploadAdmissions {
  readonly #folders: FolderRules;
  readonly #uploadAllowedRoots: () => Promise<string[]>;
  readonly #admittedUploadPaths = new Set<string>();

  constructor(folders: FolderRules, uploadAllowedRoots: () => Promise<string[]>) {
    this.#folders = folders;
    this.#uploadAllowedRoots = uploadAllowedRoots;
  }

  admitPaths(paths: unknown): void {
    for (const path of Array.isArray(paths) ? paths : []) {
      if (typeof path === 'string' && path.trim()) this.#admittedUploadPaths.add(this.#folders.key(path.trim()));
    }
  }

  clear(): void {
    this.#admittedUploadPaths.clear();
  }

  async isAllowed(path: string): Promise<boolean> {
    if (this.#admittedUploadPaths.has(this.#folders.key(path))) return true;
    // A symlink in an allowed folder can point to any file on the computer.
    const real = await requireDrive(path)
      .then(() => realPath(path))
      .catch(() => undefined);
    return real !== undefined && isReallyUnderRoots(this.#folders, real, await this.#uploadAllowedRoots());
  }
}
