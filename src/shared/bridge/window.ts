import { operation, push } from './define.ts';

export const window = {
  /** Whether the interface draws its own title bar: false where the system keeps its own. */
  isFrameless: operation<() => Promise<boolean>>(),
  isMaximized: operation<() => Promise<boolean>>(),
  toggleMaximize: operation<(maximize?: boolean) => Promise<boolean>>(),
  minimize: operation<() => Promise<void>>(),
  close: operation<() => Promise<void>>(),

  maximizeChanged: push<boolean>(),
};
