import { type FileScope, readWorkspaceEditorFile, writeWorkspaceEditorFile } from '#core/previews';
import type { Turn, TurnRegister } from '#core/turns';
import { delay } from '#shared/lib/async';

/** Longer than the window takes to notice a change of a file that is still open there. */
const WINDOW_MS = 1000;

/**
 * A turn may replace what the user saves while it runs with what it had read before. The window keeps their version, but
 * only while the file is open there. Otherwise it gets a lasting backup when the turn ends, as the user's next save would
 * replace the usual one.
 */
export class SavesDuringTurns {
  readonly #turns: Pick<TurnRegister, 'all'>;
  /** The contents by path, in Base64, with the turns at whose end the file is read. */
  readonly #saved = new Map<string, { base64: string; turns: Set<Turn> }>();

  constructor(turns: Pick<TurnRegister, 'all'>) {
    this.#turns = turns;
  }

  note(scope: FileScope, path: string, base64: string): void {
    const turns = this.#saved.get(path)?.turns ?? new Set();
    for (const turn of this.#turns.all()) {
      this.#saved.set(path, { base64, turns });
      // Reading a large file once for each save would take gigabytes.
      if (!turns.has(turn)) turn.own(() => this.#check(scope, path).catch(() => undefined));
      turns.add(turn);
    }
  }

  /** Call it when the window has kept the user's version. */
  forget(path: string): void {
    this.#saved.delete(path);
  }

  async #check(scope: FileScope, path: string): Promise<void> {
    await delay(WINDOW_MS);
    const saved = this.#saved.get(path);
    if (!saved) return;
    const { base64, turns } = saved;
    const isLast = [...turns].every(({ state }) => state === 'ended');
    const file = await readWorkspaceEditorFile(scope, path);
    const isReplaced = file.ok && file.content !== base64;
    if (isReplaced || isLast) this.forget(path);
    if (isReplaced) await writeWorkspaceEditorFile(scope, path, { base64, onlyBackup: 'lasting' });
  }
}
