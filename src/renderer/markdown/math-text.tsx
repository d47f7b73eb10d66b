import { lazy, Suspense } from 'react';

const Formula = lazy(() => import('./formula.tsx'));

/** Renders a formula, showing its source until the math library has loaded. */
export function MathText({ tex, display = false }: { tex: string; display?: boolean }) {
  return (
    <Suspense fallback={<code>{tex}</code>}>
      <Formula tex={tex} display={display} />
    </Suspense>
  );
}
