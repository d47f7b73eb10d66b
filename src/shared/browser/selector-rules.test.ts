import { expect, it } from 'vitest';
import { cssEscapeIdent, isGeneratedId, isUnstableClass } from './selector-rules.ts';

it('tells generated classes and ids from written ones', () => {
  const unstable = ['', 'z'.repeat(26), 'x-btn_a1B2c-y', 'a__b', 'SC-ab12c', 'deadBEEF'];
  expect([...unstable, 'z'.repeat(25), 'btn_a1B2', 'sc-ab12', 'deadbee'].filter(isUnstableClass)).toEqual(unstable);
  const generated = ['', '1a', 'a:b', 'row-123456', 'abcdef0123'];
  expect([...generated, 'row-12345', 'a-b-123456', 'abcdef012'].filter(isGeneratedId)).toEqual(generated);
});

it('escapes identifiers so that the browser accepts them', () => {
  const escaped = { 'a.b c': 'a\\.b\\ c', '2xl:flex': '\\32 xl\\:flex', '-1': '-\\31 ', '-': '\\-', '图😀': '图😀' };
  expect(Object.keys(escaped).map(cssEscapeIdent)).toEqual(Object.values(escaped));
});
