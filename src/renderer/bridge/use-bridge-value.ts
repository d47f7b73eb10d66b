import { useEffect, useState } from 'react';

/**
 * Reads a value from the core and follows its pushes. A push that arrives before the read has finished wins, since it
 * is newer. Returns undefined until either arrives. Both functions must be stable between renders.
 */
export function useBridgeValue<T>(
  read: () => Promise<T>,
  subscribe: (listener: (value: T) => void) => () => void,
): T | undefined {
  const [value, setValue] = useState<T>();
  useEffect(() => {
    let isReadWanted = true;
    const unsubscribe = subscribe((pushed) => {
      isReadWanted = false;
      setValue(pushed);
    });
    read().then(
      (initial) => isReadWanted && setValue(initial),
      // The next push supplies the value.
      () => undefined,
    );
    return () => {
      isReadWanted = false;
      unsubscribe();
    };
  }, [read, subscribe]);
  return value;
}
