/*
 * Checks the refusals of the directory validation, the conditions under which a stored snapshot is
 * served, and the order and contents of the connector menu.
 */
import { expect, test } from 'vitest';
import { CONNECTOR_SNAPSHOT_PREFIX, readConnectorSnapshot, validateConnectorDirectory } from './directory.ts';
import { connectorMenuDefinitions } from './lists.ts';

const entry = (id: string, more = {}) => ({ id, order: 0, categories: [], ...more });

// The second row has two errors, and its message shows that categories are checked before
// examples.
test.each([
  [entry('Bad Id'), '连接器目录条目无效'],
  [entry('a', { categories: [null], examples: 'text' }), '连接器栏目无效'],
  [entry('a', { categories: [{ id: '', name: '', order: 0, contentOrder: '1' }] }), '连接器栏目排序无效'],
  [entry('a', { examples: 'text' }), '连接器示例无效'],
])('the entry %j is refused', (bad, message) => {
  expect(() => validateConnectorDirectory({ entries: [bad] })).toThrow(message);
});

test('a snapshot serves only its own version and scope', () => {
  const directory = { entries: [entry('a')] };
  // The storage answers only for the key of scope "s", so the refusals below come from the
  // snapshot's contents and not from a missing key.
  const read = (snapshot: object) =>
    readConnectorSnapshot(
      { getItem: (key) => (key === `${CONNECTOR_SNAPSHOT_PREFIX}s` ? JSON.stringify(snapshot) : null) },
      's',
    );
  // The validated entry also has optional members set to undefined, which `toEqual` ignores.
  expect(read({ version: 4, scope: 's', directory })).toEqual(directory);
  expect(read({ version: 3, scope: 's', directory })).toBeUndefined();
  expect(read({ version: 4, scope: 't', directory })).toBeUndefined();
});

test('the menu lists the connected ones first, each connector once, and no withdrawn one', () => {
  const definitions = [
    { id: 'mail', name: '邮件', icon: 'file:///icon.png' },
    { id: 'old', name: '旧的', retired: true },
    { id: 'crm', name: '客户' },
  ];
  const directory = { entries: [entry('new'), entry('old'), entry('mail', { title: ' 邮箱\n' })] };
  // Switched off on purpose: a bound connector must stay in the menu even then.
  const bound = (id: string) => ({ id, installed: true, bound: true, disabled: true });
  const states = {
    mail: bound('mail'),
    old: bound('old'),
    crm: { id: 'crm', installed: true, bound: false, needsNewSignIn: true },
  };
  const menu = connectorMenuDefinitions(states, directory, definitions);
  // "mail" and "crm" are connected and follow the order of the definitions. Of the directory, only
  // "new" is left, under its id for want of a title. The file address of the icon is dropped,
  // because only HTTPS passes.
  expect(menu.map(({ name, icon }) => ({ name, icon }))).toEqual([{ name: '邮箱' }, { name: '客户' }, { name: 'new' }]);
});
