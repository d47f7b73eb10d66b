/*
 * Checks how the model form becomes a model list and a service config, and when a stored key still
 * applies. The cases vary one untidy custom form and one stored config, whose addresses share an
 * origin but not a path.
 */
import { expect, test } from 'vitest';
import { type ModelForm, keepsKey, toCatalog, toForm, toServiceConfig } from './model-form.ts';

/**
 * Spaces and blank lines are deliberate: the conversions must trim names and drop empty lines,
 * leaving a and b.
 */
const form: ModelForm = {
  service: 'custom',
  apiBase: ' https://model.example/v1 ',
  apiKey: '',
  defaultModel: 'b',
  models: 'a\n\n b \n',
  customHeaders: '  ',
};
const stored = {
  apiBase: 'https://model.example/v2',
  accountApiBase: 'https://cloud.example/v1',
  modelName: 'a',
  provider: 'OpenAI',
  customHeaders: '',
  hasApiKey: true,
  configured: true,
};

test.each([
  ['in the list', 'b ', ['a', 'b'], 'b'],
  ['new', 'new ', ['new', 'a', 'b'], 'new'],
  ['empty and falls back to the first', ' ', ['a', 'b'], 'a'],
])('always includes the default model when it is %s', (_name, chosen, models, defaultModel) => {
  // A listed default keeps its place, and a new one goes to the front.
  expect(toCatalog({ ...form, defaultModel: chosen })).toEqual({ models, defaultModel });
});

test('clears the custom settings when switching back to the account service', () => {
  const account: ModelForm = { ...form, service: 'account' };
  expect(toCatalog(account)).toEqual({ models: [] });
  const service = { apiBase: stored.accountApiBase, customHeaders: '', apiKey: '' };
  expect(toServiceConfig(account, stored)).toEqual({ ...service, forgetsOwn: false });
  // An empty address in the account form is what sets `forgetsOwn`.
  expect(toServiceConfig({ ...account, apiBase: ' ' }, stored)).toEqual({ ...service, forgetsOwn: true });
  expect(toForm({ ...stored, apiBase: stored.accountApiBase }, [], 'a').service).toBe('account');
});

test.each([
  ['is kept for another path on the same origin', {}, undefined, true],
  ['is replaced by a newly entered one', { apiKey: ' sk-1 ' }, 'sk-1', true],
  ['is not reused for another origin', { apiBase: 'https://other.example/v1' }, undefined, false],
])('a stored key %s', (_name, changes, apiKey, isKept) => {
  const changed = { ...form, ...changes };
  // `apiKey` is undefined when none is entered, even for another origin; only keepsKey tells those
  // cases apart.
  expect(toServiceConfig(changed, stored)).toMatchObject({ customHeaders: '', apiKey });
  expect(keepsKey(changed.apiBase, stored)).toBe(isKept);
});

test.each([
  [{ apiBase: '  ' }, '请填写 API Base'],
  [{ customHeaders: '{' }, '自定义 Header 不是合法 JSON'],
  [{ customHeaders: '[]' }, '自定义 Header 必须是 JSON 对象'],
  [{ customHeaders: 'null' }, '自定义 Header 必须是 JSON 对象'],
])('rejects %j', (changes, message) => {
  // Matches part of the message. Arrays and null are valid JSON and have typeof "object", so each
  // needs its own case.
  expect(() => toServiceConfig({ ...form, ...changes }, stored)).toThrow(message);
});
