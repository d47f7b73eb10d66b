import type { NamedPath } from '#shared/bridge/files';
import { type ComposerUploadState, fileKey } from '../../chat-model/composer-draft.ts';

const CHIP_UNDO_LIMIT = 100;

interface RemovedFile {
  path: string;
  upload: ComposerUploadState | undefined;
}

/** The files whose chips were removed and that an undo may bring back. */
export class FileChipTrash {
  readonly #files = new Map<string, RemovedFile>();
  readonly #discarded = new Set<string>();
  readonly #discard: (path: string) => void;

  /** `discard` is called for a file that can no longer come back. */
  constructor(discard: (path: string) => void) {
    this.#discard = discard;
  }

  add({ path }: NamedPath, upload: ComposerUploadState | undefined): void {
    // An unfinished upload is started or joined again when the chip comes back.
    this.#files.set(fileKey(path), { path, upload: upload?.status === 'uploading' ? undefined : upload });
    this.#trim(CHIP_UNDO_LIMIT);
  }

  take(path: string): RemovedFile | undefined {
    const removed = this.#files.get(fileKey(path));
    this.#files.delete(fileKey(path));
    return removed;
  }

  hasDiscarded(path: string): boolean {
    return this.#discarded.has(fileKey(path));
  }

  empty(): void {
    this.#trim(0);
  }

  #trim(limit: number): void {
    for (const [key, { path }] of this.#files) {
      if (this.#files.size <= limit) return;
      this.#files.delete(key);
      this.#discarded.add(key);
      this.#discard(path);
    }
  }
}
