import { useCallback, useState } from 'react';

/**
 * State that a viewer derives from `source`, such as sizes or a parsed model. It is undefined while `source` is another
 * one, so what was derived from a file's former content never meets the new content.
 */
export function useDerivedState<T>(source: unknown): [T | undefined, (value: T) => void] {
  const [derived, setDerived] = useState<{ source: unknown; value: T }>();
  const set = useCallback((value: T) => setDerived({ source, value }), [source]);
  return [derived && derived.source === source ? derived.value : undefined, set];
}
