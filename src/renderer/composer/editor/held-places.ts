import { type ChangeDesc, MapMode } from '@codemirror/state';

/** A range of the text that something will take once it has been read. */
export interface Place {
  from: number;
  to: number;
}

/** Keeps each place between the same words while the user types on. */
export class HeldPlaces {
  readonly #places = new Set<Place>();

  hold(from: number, to = from): Place {
    const place = { from, to };
    this.#places.add(place);
    return place;
  }

  has(place: Place): boolean {
    return this.#places.has(place);
  }

  /** `filled` is the place that the change has filled. Those that were held after it stay behind its content. */
  follow(changes: ChangeDesc, filled?: Place): void {
    let side = -1;
    for (const place of this.#places) {
      if (place === filled) {
        side = 1;
        this.#places.delete(place);
        continue;
      }
      // If the user has changed the end of the range, what is left of it is theirs.
      const isIntact = place.from < place.to && changes.mapPos(place.to, -1, MapMode.TrackBefore) !== null;
      place.to = changes.mapPos(isIntact ? place.to : place.from, side);
      place.from = Math.min(changes.mapPos(place.from, 1), place.to);
    }
  }
}
