import { lazy, Suspense } from 'react';

const Formula = lazy(() => import('./formula.tsx'));

/** A formula; its source until the typesetter is there. */
export function MathText({ tex, display = false }: { tex: string; display?: boolean }) {
  return (
    <Suspense fallback={<code>{tex}</code>}>
      <Formula tex={tex} display={display} />
    </Suspense>
  );
}
