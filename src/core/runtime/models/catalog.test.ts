import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { holdFile } from '#core/base/testing';
import { ModelCatalogs } from './catalog.ts';
import { createModelsHandlers } from './handlers.ts';

const BUILTIN = { models: [{ name: 'Auto-Model', value: 'Auto-Model' }], defaultModel: 'Auto-Model' };

let root: string;
let file: string;
let modelName: string;
let isCustomService: boolean;

const open = async () => {
  const log = { info: () => {}, warn: () => {}, error: () => {}, writeAudit: () => {} };
  const settings = {
    getCustomModel: () => (isCustomService ? modelName : undefined),
    setModelName: async (name: string) => {
      modelName = name;
      return true;
    },
  };
  const catalogs = new ModelCatalogs({ settings, log });
  await catalogs.enter({ uid: '1', key: 'k', root, signal: new AbortController().signal });
  return catalogs;
};

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'model-catalog-'));
  file = join(root, 'models.json');
  modelName = 'of the user before';
  isCustomService = false;
});

afterEach(() => rm(root, { recursive: true, force: true }));

test.each([
  [undefined, BUILTIN],
  ['{"models":', BUILTIN],
  ['{"models":[],"defaultModel":"x"}', BUILTIN],
  ['{"models":["a"," b ","a",""],"defaultModel":"b"}', { models: [named('a'), named('b')], defaultModel: 'b' }],
  [
    JSON.stringify({
      models: [
        { name: 'A', value: 'a', rate: 2, gray: 'yes', disabledReason: 'no', input: [' Text', 'text', 3, ''] },
        { name: 'B', value: 'b', rate: ' ', gray: true, disabledReason: 'soon', input: [] },
        { name: '', value: 'c' },
        null,
      ],
      defaultModel: 'gone',
    }),
    {
      models: [
        { name: 'A', value: 'a', rate: '2', input: ['text'] },
        { name: 'B', value: 'b', gray: true, disabledReason: 'soon' },
      ],
      defaultModel: 'a',
    },
  ],
])('reads %s', async (stored, expected) => {
  if (stored !== undefined) await writeFile(file, stored);
  const catalogs = await open();
  expect(catalogs.getModelCatalog()).toEqual(expected);
  expect(modelName).toBe(expected.defaultModel);
});

test('a file that cannot be read at sign-in keeps its chosen model', async () => {
  await writeFile(file, JSON.stringify({ models: [named('a'), named('b')], defaultModel: 'b' }));
  const release = holdFile(file);
  const catalogs = await open();
  expect(catalogs.getModelCatalog()).toEqual(BUILTIN);
  release();
  await catalogs.applyRemoteModelCatalog([named('a'), named('b')]);
  expect(catalogs.getModelCatalog().defaultModel).toBe('b');
});

test("another user's custom service keeps its model, because it doesn't know the automatic one", async () => {
  isCustomService = true;
  const model = 'of the user before';
  const fromAccount = { models: [named('Auto-Model'), named('a')], defaultModel: 'Auto-Model' };
  for (const stored of [undefined, fromAccount]) {
    if (stored) await writeFile(file, JSON.stringify(stored));
    expect((await open()).getModelCatalog()).toEqual({ models: [named(model)], defaultModel: model });
    expect(modelName).toBe(model);
  }
  await writeFile(file, JSON.stringify({ ...fromAccount, defaultModel: 'a' }));
  await open();
  expect(modelName).toBe('a');
});

function named(value: string) {
  return { name: value, value };
}

test('accepts model names or values and keeps the details of known models', async () => {
  const known = { name: 'Known', value: 'known-1', rate: '2x', input: ['image'] };
  await writeFile(file, JSON.stringify({ models: [known, named('other')], defaultModel: 'other' }));
  const catalogs = await open();
  const bridge = createModelsHandlers(catalogs, { refreshRemoteModels: async () => false });

  expect(await bridge.setCatalog(['new', ' Known ', 'new', ''], 'Known')).toEqual({ ok: true });
  expect(await bridge.list()).toEqual([
    { id: 'new', label: 'new' },
    { id: 'known-1', label: 'Known', rate: '2x', input: ['image'] },
  ]);
  expect([await bridge.getDefault(), modelName]).toEqual(['known-1', 'known-1']);
  expect((await open()).getModelCatalog()).toEqual({ models: [named('new'), known], defaultModel: 'known-1' });

  const before = await readFile(file, 'utf8');
  expect(await bridge.setCatalog(['a b'])).toEqual({ ok: false, error: '模型名不能包含空格或引号: a b' });
  expect(await readFile(file, 'utf8')).toBe(before);
});

test('the remote model list replaces the catalogue', async () => {
  const catalogs = await open();
  await catalogs.setModelCatalog(['mine', 'kept'], 'mine');
  const offer = (...models: object[]) => catalogs.applyRemoteModelCatalog(models);
  const auto = { name: 'Auto', value: 'Auto-Model' };

  const mine = { ...named('mine'), gray: true };
  const unusable = { name: 'x'.repeat(201), value: 'a' };
  const first = await offer(mine, unusable, named('a'), named('a b'), auto, { ...named('a'), rate: 1 });
  expect(first).toEqual({ models: [mine, named('a'), auto], defaultModel: 'Auto-Model' });
  expect((await offer(named('a'), auto)).defaultModel).toBe('Auto-Model');
  expect((await offer({ ...auto, gray: true }, named('a'))).defaultModel).toBe('a');

  await expect(offer({ name: 'x'.repeat(201), value: 'x' }, {})).rejects.toThrow('远端模型目录为空（无有效条目）');
  expect(catalogs.getModelCatalog().defaultModel).toBe('a');
});

test('a new default is added once, and "auto" or blanks change nothing', async () => {
  const catalogs = await open();
  for (const model of [' b ', 'c', 'b', 'auto', ' ']) await catalogs.setDefaultModel(model);
  await expect(catalogs.setDefaultModel('bad "name"')).rejects.toThrow('模型');
  expect(modelName).toBe('b');
  const models = ['Auto-Model', 'b', 'c'].map(named);
  expect((await open()).getModelCatalog()).toEqual({ models, defaultModel: 'b' });
});
