import type { EditorSlide } from '#shared/slides/model';

/** Slides are never changed in place, so snapshots can share them. */
export interface Snapshot {
  index: number;
  slides: EditorSlide[];
  /** The field in which the user has typed since the snapshot before. */
  typedIn?: string;
}

const MAX_SNAPSHOTS = 20;
const SNAPSHOT_DELAY_MS = 300;
const STEP_INTERVAL_MS = 100;

export class SlideHistory {
  /** The field in which an input method is composing text. */
  composingIn: Pick<Element, 'isConnected'> | undefined;
  #typedIn: string | undefined;
  readonly #current: () => Snapshot;
  readonly #onChange: () => void;
  #snapshots: Snapshot[];
  #cursor = 0;
  #pending: ReturnType<typeof setTimeout> | undefined;
  #lastStepAt = -Infinity;

  constructor(current: () => Snapshot, onChange: () => void) {
    this.#current = current;
    this.#onChange = onChange;
    this.#snapshots = [current()];
  }

  get canUndo(): boolean {
    return this.#cursor > 0 || this.#pending !== undefined;
  }

  get canRedo(): boolean {
    return this.#cursor < this.#snapshots.length - 1 && this.#pending === undefined;
  }

  /**
   * A burst of requests makes one snapshot, which never holds the letters of an unfinished composition. All that is typed
   * in one field is one step, or a few sentences would leave nothing else to undo.
   */
  request(typedIn?: string): void {
    this.#typedIn = typedIn;
    clearTimeout(this.#pending);
    this.#pending = setTimeout(() => {
      // A field that is removed doesn't report the end of its composition.
      if (this.composingIn?.isConnected) this.request(this.#typedIn);
      else this.flush();
    }, SNAPSHOT_DELAY_MS);
    this.#onChange();
  }

  /** Takes a requested snapshot now. */
  flush(): void {
    if (this.#pending === undefined) return;
    clearTimeout(this.#pending);
    this.#pending = undefined;
    const snapshot = { ...this.#current(), typedIn: this.#typedIn };
    // Undoing shows the slide on which the change was made.
    const last = { ...this.#snapshots[this.#cursor]!, index: snapshot.index };
    const previous = last.typedIn && last.typedIn === snapshot.typedIn ? [] : [last];
    this.#snapshots = [...this.#snapshots.slice(0, this.#cursor), ...previous, snapshot].slice(-MAX_SNAPSHOTS);
    this.#cursor = this.#snapshots.length - 1;
    this.#onChange();
  }

  /** Returns the snapshot to show, if there is one in that direction. */
  step(direction: -1 | 1): Snapshot | undefined {
    if (performance.now() - this.#lastStepAt < STEP_INTERVAL_MS) return undefined;
    this.flush();
    const snapshot = this.#snapshots[this.#cursor + direction];
    if (!snapshot) return undefined;
    this.#lastStepAt = performance.now();
    this.#cursor += direction;
    this.#onChange();
    return { ...snapshot, index: Math.min(snapshot.index, snapshot.slides.length - 1) };
  }

  /** Applies a change that must survive an undo. */
  rewrite(change: (slides: EditorSlide[]) => EditorSlide[]): void {
    this.#snapshots = this.#snapshots.map((snapshot) => ({ ...snapshot, slides: change(snapshot.slides) }));
  }
}
