import type { FrameworkId, FrameworkListItem } from '../agent/runtime.ts';
import { operation, push } from './define.ts';

export const framework = {
  list: operation<() => Promise<FrameworkListItem[]>>(),
  switch: operation<(id: FrameworkId) => Promise<void>>(),

  changed: push<FrameworkListItem[]>(),
};
