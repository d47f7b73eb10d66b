import type { Feature } from '#core/base';
import { IPC } from '#shared/bridge/contract';

type MergedHandlers<Features, Merged = unknown> = Features extends readonly [infer First, ...infer Rest]
  ? MergedHandlers<Rest, First extends { handlers: infer Handlers } ? Merged & Handlers : Merged>
  : Merged;

type HandlerTable = Record<string, Record<string, (...args: unknown[]) => unknown>>;

/** Merges the features' handlers by operation. The result's type has only the operations that some feature handles. */
export function mergeHandlers<Features extends readonly Feature[]>(features: Features): MergedHandlers<Features> {
  const merged: HandlerTable = {};
  for (const { handlers = {} } of features) {
    for (const [area, operations] of Object.entries(handlers as HandlerTable)) {
      const target = (merged[area] ??= {});
      // Names come from the contract because `operations` may be a class instance, whose methods aren't enumerable.
      for (const name of Object.keys(IPC[area as keyof typeof IPC])) {
        const handler = operations[name];
        if (!handler) continue;
        if (target[name]) throw new Error(`Two features handle ${area}.${name}`);
        target[name] = handler.bind(operations);
      }
    }
  }
  return merged as MergedHandlers<Features>;
}
