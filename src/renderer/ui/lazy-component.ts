import { type ComponentType, createElement, useEffect, useState } from 'react';

/**
 * Returns a component whose code is loaded when it is first shown, or earlier by `load`. Shows the fallback until then.
 * The `lazy` of React would show the fallback for 300 ms, even if the code arrives much earlier.
 */
export function lazyComponent<P extends object>(
  fetch: () => Promise<ComponentType<P>>,
  Fallback: ComponentType<P> = () => null,
) {
  let loaded: ComponentType<P> | undefined;
  const load = async () => (loaded ??= await fetch());
  function LazyComponent(props: P) {
    const [Component, setComponent] = useState(() => loaded);
    useEffect(() => {
      const fail = (error: unknown) =>
        // Thrown while rendering, where an error boundary catches it.
        setComponent(() => {
          throw error;
        });
      if (!Component) load().then((component) => setComponent(() => component), fail);
    }, [Component]);
    return createElement(Component ?? Fallback, props);
  }
  return Object.assign(LazyComponent, { load });
}
