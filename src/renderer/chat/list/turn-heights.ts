import { BoundedMap } from '#shared/lib/bounded-map';

const MAX_MEASURED_TURNS = 2000;
const MAX_SAMPLES = 60;
const UNMEASURED_PX = 220;
/** A turn that is hidden has no height. */
const MIN_HEIGHT_PX = 24;
/** Greater heights would distort the estimate for other turns. */
const MAX_SAMPLE_PX = 8000;

/** Caches measured turn heights to size the placeholders of unrendered turns. */
export class TurnHeights {
  readonly #heights = new BoundedMap<number>(MAX_MEASURED_TURNS);
  #samples: number[] = [];
  #median = UNMEASURED_PX;

  remember(turnId: string, height: number): void {
    if (!(height >= MIN_HEIGHT_PX)) return;
    const rounded = Math.round(height);
    if (this.#heights.get(turnId) === rounded) return;
    this.#heights.set(turnId, rounded);
    if (rounded > MAX_SAMPLE_PX) return;
    this.#samples = [...this.#samples, rounded].slice(-MAX_SAMPLES);
    this.#median = this.#samples.toSorted((a, b) => a - b)[Math.floor(this.#samples.length / 2)]!;
  }

  /** Returns the turn's measured height, or else the median. */
  estimate(turnId: string): number {
    return this.#heights.get(turnId) ?? this.#median;
  }
}
