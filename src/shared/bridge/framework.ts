/*
 * Lets the page list the frameworks and switch between them; `changed` carries the whole list, so
 * listeners needn't call `list` again.
 */
import type { CloudState, FrameworkId, FrameworkListItem } from '../agent/runtime.ts';
import { operation, push } from './define.ts';

export const framework = {
  list: operation<() => Promise<FrameworkListItem[]>>(),
  switch: operation<(id: FrameworkId) => Promise<void>>(),
  getCloudState: operation<() => Promise<CloudState>>(),

  cloudStateChanged: push<CloudState>(),
  changed: push<FrameworkListItem[]>(),
};
