import { useState } from 'react';

/** Holds the order of rows while the mouse is over them: what arrives goes behind, so that a click hits the row it is for. */
export function useHeldOrder<T>(rows: readonly T[], keyOf: (row: T) => string) {
  const [places, setPlaces] = useState<ReadonlyMap<string, number>>();
  const place = (row: T) => places?.get(keyOf(row)) ?? Infinity;
  return {
    rows: places ? rows.toSorted((a, b) => place(a) - place(b) || 0) : rows,
    hold: () => places ?? setPlaces(new Map(rows.map((row, index) => [keyOf(row), index]))),
    release: () => setPlaces(undefined),
  };
}
