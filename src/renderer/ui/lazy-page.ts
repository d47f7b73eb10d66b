import { type ComponentType, createElement, lazy, useState } from 'react';

/** Like `lazy`, but a preloaded page renders immediately; `lazy` alone always suspends on the first render. */
export function lazyPage<P extends object>(load: () => Promise<ComponentType<P>>) {
  let loaded: ComponentType<P> | undefined;
  const fetchPage = async () => ({ default: (loaded ??= await load()) });
  const LazyComponent: ComponentType<P> = lazy(fetchPage);
  function Page(props: P) {
    const [Component] = useState(() => loaded ?? LazyComponent);
    return createElement(Component, props);
  }
  return [Page, fetchPage] as const;
}
