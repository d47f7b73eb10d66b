import { expect, test } from 'vitest';
import { type ModelForm, offeredModels, toServiceConfig } from './model-form.ts';

const form: ModelForm = {
  apiBase: ' https://model.example/v1 ',
  apiKey: '',
  defaultModel: 'b',
  models: 'a\n\n b \n',
  customHeaders: '  ',
};
const stored = {
  apiBase: 'https://model.example/v2',
  modelName: 'a',
  provider: 'OpenAI',
  customHeaders: '',
  hasApiKey: true,
  configured: true,
};

test('the default model is always on offer', () => {
  expect(offeredModels(form)).toEqual(['a', 'b']);
  expect(offeredModels({ ...form, defaultModel: 'new ' })).toEqual(['new', 'a', 'b']);
});

test.each([
  ['stays for another path of its service', {}, undefined],
  ['is replaced by the one typed', { apiKey: ' sk-1 ' }, 'sk-1'],
  ['is removed when another service gets the address', { apiBase: 'https://other.example/v1' }, ''],
])('a stored key %s', (_name, changes, apiKey) => {
  expect(toServiceConfig({ ...form, ...changes }, stored)).toMatchObject({ customHeaders: '', apiKey });
});

test.each([
  [{ apiBase: '  ' }, '请填写 API Base'],
  [{ customHeaders: '{' }, '自定义 Header 不是合法 JSON'],
  [{ customHeaders: '[]' }, '自定义 Header 必须是 JSON 对象'],
  [{ customHeaders: 'null' }, '自定义 Header 必须是 JSON 对象'],
])('refuses %j', (changes, message) => {
  expect(() => toServiceConfig({ ...form, ...changes }, stored)).toThrow(message);
});
