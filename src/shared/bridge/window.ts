import { operation, push } from './define.ts';

export const window = {
  /** Whether the page draws its own title bar instead of using the system's. */
  isFrameless: operation<() => Promise<boolean>>(),
  isMaximized: operation<() => Promise<boolean>>(),
  toggleMaximize: operation<(maximize?: boolean) => Promise<boolean>>(),
  minimize: operation<() => Promise<void>>(),
  close: operation<() => Promise<void>>(),

  maximizeChanged: push<boolean>(),
};
