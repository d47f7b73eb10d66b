import { expect, test } from 'vitest';
import type { Conversation } from '#shared/chat/chat';
import type { SidebarGroup } from '../store/sidebar-groups.ts';
import { inOrderOf, isOutOfSight, layOutGroups, movementAt, ROW_HEIGHT, spanOfTask } from './list-layout.ts';

const group = (key: string, ids: string): SidebarGroup => ({
  key,
  label: key,
  workspace: true,
  items: [...ids].map((id) => ({ id }) as Conversation),
});
const idsOf = (groups: SidebarGroup[]) => groups.map(({ key, items }) => [key, ...items.map(({ id }) => id)].join(''));

test('a held order stays while tasks answer, arrive and are deleted', () => {
  const held = [group('A', 'abc'), group('B', 'de')];
  expect(idsOf(inOrderOf(held, [group('C', 'x'), group('B', 'end'), group('A', 'ca')]))).toEqual(['Aac', 'Bden', 'Cx']);
});

test('a new task is shown below the first ten while their order is held', () => {
  const held = [group('A', 'abcdefghijkl')];
  const shown = (view: 'preview' | 'expanded') =>
    layOutGroups(inOrderOf(held, [group('A', 'nlabcdefghijk')]), { A: view })[0]!
      .tasks.map(({ id }) => id)
      .join('');
  expect([shown('preview'), shown('expanded')]).toEqual(['abcdefghijnl', 'abcdefghijkln']);
});

test('tells how far a row moves when another group rises to the top', () => {
  const before = layOutGroups([group('A', 'abc'), group('B', 'de')], {});
  const after = layOutGroups([group('B', 'ed'), group('A', 'abc')], {});
  const moved = (id: string) => movementAt(spanOfTask(before, id)!.top, before, after);
  const heightOfB = before[1]!.bottom - before[1]!.top;
  expect(moved('b')).toBe(heightOfB);
  expect(moved('e')).toBe(spanOfTask(after, 'e')!.top - spanOfTask(before, 'e')!.top);
  // A deleted row's group takes its place.
  expect(movementAt(spanOfTask(before, 'a')!.top, before, layOutGroups([group('A', 'bc')], {}))).toBe(0);
});

test('a task is out of sight while its row is scrolled away, folded or below the first ten', () => {
  const groups = [group('A', 'abcdefghijkl'), group('B', 'x')];
  const layouts = layOutGroups(groups, {});
  const from = (id: string) => {
    const { top } = spanOfTask(layouts, id)!;
    return { top, bottom: top + 3 * ROW_HEIGHT };
  };
  const hidden = (id: string, visible = from('b')) => isOutOfSight(layouts, id, visible);
  expect(['a', 'b', 'd', 'e', 'l'].filter((id) => hidden(id))).toEqual(['a', 'e', 'l']);
  expect(hidden('x', from('x'))).toBe(false);
  // The visible part is known only to the nearest row.
  for (const shift of [-ROW_HEIGHT / 2, ROW_HEIGHT / 2]) {
    const { top, bottom } = from('b');
    expect(hidden('b', { top: top + shift, bottom: bottom + shift })).toBe(false);
  }
  expect(isOutOfSight(layOutGroups(groups, { B: 'collapsed' }), 'x', from('x'))).toBe(true);
});
