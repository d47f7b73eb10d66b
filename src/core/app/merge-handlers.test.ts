import { expect, test } from 'vitest';
import type { AreaHandlers } from '#shared/bridge/contract';
import { mergeHandlers } from './merge-handlers.ts';

class Version {
  readonly #version = '1.0';
  getVersion() {
    return this.#version;
  }
}

test('merges operations of one area from several features, class methods included', () => {
  const { app } = mergeHandlers([
    { handlers: { app: new Version() } },
    { userAreas: [] },
    { handlers: { app: { getDataDir: () => '/data' } } },
  ] as const);
  expect([app.getVersion(), app.getDataDir()]).toEqual(['1.0', '/data']);
  // @ts-expect-error The other operations of the area have no handler.
  void (app satisfies AreaHandlers<'app'>);
});

test('throws when two features handle the same operation', () => {
  const feature = { handlers: { app: new Version() } };
  expect(() => mergeHandlers([feature, feature])).toThrow('app.getVersion');
});
