const MAX_MEASURED_TURNS = 2000;
const MAX_SAMPLES = 60;
const UNMEASURED_PX = 220;

/** Remembers how high turns were, so that those which are not drawn leave the right room. */
export class TurnHeights {
  readonly #heights = new Map<string, number>();
  #samples: number[] = [];
  #median = UNMEASURED_PX;

  remember(turnId: string, height: number): void {
    const rounded = Math.round(height);
    if (this.#heights.get(turnId) === rounded) return;
    this.#heights.set(turnId, rounded);
    if (this.#heights.size > MAX_MEASURED_TURNS) this.#heights.delete(this.#heights.keys().next().value!);
    this.#samples = [...this.#samples, rounded].slice(-MAX_SAMPLES);
    this.#median = this.#samples.toSorted((a, b) => a - b)[Math.floor(this.#samples.length / 2)]!;
  }

  /** What the turn was, else what turns usually are. */
  estimate(turnId: string): number {
    return this.#heights.get(turnId) ?? this.#median;
  }
}
