import { lazyComponent } from '../ui/lazy-component.ts';

/** Renders a formula, showing its source until the math library has loaded. */
export const MathText = lazyComponent(
  async () => (await import('./formula.tsx')).Formula,
  ({ tex }) => <code>{tex}</code>,
);
