import { type FileScope, readWorkspaceEditorFile, writeWorkspaceEditorFile } from '#core/previews';
import type { TurnRegister } from '#core/turns';
import { delay } from '#shared/lib/async';

/** Longer than the window takes to notice a change of a file that is still open there. */
const WINDOW_MS = 1000;

/**
 * A turn may replace what the user saves while it runs with what it had read before. The window keeps their version, but
 * only while the file is open there. Otherwise it becomes the file's backup when the turn ends.
 */
export class SavesDuringTurns {
  readonly #turns: Pick<TurnRegister, 'all'>;
  /** The contents by path, in Base64. */
  readonly #saved = new Map<string, string>();

  constructor(turns: Pick<TurnRegister, 'all'>) {
    this.#turns = turns;
  }

  note(scope: FileScope, path: string, base64: string): void {
    for (const turn of this.#turns.all()) {
      this.#saved.set(path, base64);
      turn.own(() => this.#check(scope, path).catch(() => undefined));
    }
  }

  /** Call it when the window has kept the user's version. */
  forget(path: string): void {
    this.#saved.delete(path);
  }

  async #check(scope: FileScope, path: string): Promise<void> {
    const isLast = this.#turns.all().every(({ state }) => state === 'ended');
    await delay(WINDOW_MS);
    const base64 = this.#saved.get(path);
    const file = base64 && (await readWorkspaceEditorFile(scope, path));
    const isReplaced = file && file.ok && file.content !== base64;
    if (isReplaced || isLast) this.forget(path);
    if (isReplaced) await writeWorkspaceEditorFile(scope, path, { base64, onlyBackup: 'usual' });
  }
}
