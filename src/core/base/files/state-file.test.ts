/*
 * Tests `StateFile` on real files, with a switch that makes reads and renames fail as if another
 * program held the file. Each test starts with a missing file in a new folder and a short retry
 * time, so that background writes can be awaited by polling. The file is closed before its folder
 * is deleted, because a late write could otherwise get in the way.
 */
import * as fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { StateFile } from './state-file.ts';

/** Set while another program holds the files. Only Windows fails like this. */
let isHeld = false;

vi.mock('node:fs/promises', async (importOriginal) => {
  const real = await importOriginal<typeof fs>();
  // Looks at `isHeld` at each call, so a test can hold and free the file while a `StateFile` is in
  // use.
  const whileFree =
    <A extends unknown[], R>(operation: (...args: A) => Promise<R>) =>
    (...args: A) =>
      isHeld ? Promise.reject(Object.assign(new Error('in use'), { code: 'EIO' })) : operation(...args);
  return { ...real, readFile: whileFree(real.readFile as never), rename: whileFree(real.rename) };
});

type State = Record<string, number>;

const format = {
  initial: (): State => ({}),
  parse: (json: unknown) =>
    typeof json === 'object' && json !== null && !Array.isArray(json) ? (json as State) : undefined,
};
/**
 * Makes a new object each time, because an edit that returns the given state counts as no change
 * and isn't written.
 */
const set = (key: string, value: number) => (state: State) => ({ ...state, [key]: value });

let dir: string;
let path: string;
let warnings: string[];
let file: StateFile<State>;

const open = () =>
  new StateFile(path, format, {
    retryMs: 10,
    log: { warn: (text) => void warnings.push(text) },
    readFailure: '读不了',
  });
const stored = async () => JSON.parse(String(await fs.readFile(path))) as State;

beforeEach(async () => {
  isHeld = false;
  warnings = [];
  dir = await fs.mkdtemp(join(tmpdir(), 'state-'));
  path = join(dir, 'state.json');
  file = open();
});

afterEach(async () => {
  // Freed first, so that closing can still write what a failed test left.
  isHeld = false;
  await file.close();
  await fs.rm(dir, { recursive: true });
});

test.each(['utf8', 'utf16le'] as const)(
  'a byte-order mark of %s, as some editors write it, is no damage',
  async (code) => {
    await fs.writeFile(path, '\uFEFF{"a":1}', code);
    expect(await file.read()).toEqual({ a: 1 });
  },
);

test('a damaged file can leave another state than a missing one, also for later starts', async () => {
  const switches = { ...format, damaged: () => ({ isOn: 0 }) };
  const start = () => new StateFile(path, switches).read();
  expect(await start()).toEqual({});
  await fs.writeFile(path, '{');
  // The first start sets the file aside and writes the other state at once. The second finds that
  // state on disk. Without the write, it would see a missing file and return {}.
  expect([await start(), await start()]).toEqual([{ isOn: 0 }, { isOn: 0 }]);
});

test('what was noted while the file could not be read is added to its content later', async () => {
  await fs.writeFile(path, '{"old":1}');
  isHeld = true;
  await file.open();
  expect(warnings).toEqual([expect.stringMatching(/^读不了: .*in use/)]);
  file.note(set('new', 2));
  // Nothing has been read yet, so the state is the initial {} with the note applied.
  expect(file.state).toEqual({ new: 2 });
  await expect(file.change(set('refused', 3))).rejects.toThrow('文件暂时无法读取，可能正被其他程序占用，请稍后重试');
  isHeld = false;
  // A retry reads {"old":1} and applies the note to it again.
  await expect.poll(() => stored()).toEqual({ old: 1, new: 2 });
  expect(file.state).toEqual({ old: 1, new: 2 });
});

test('a change that cannot be written is undone, and a note is written later', async () => {
  await file.change(set('a', 1));
  isHeld = true;
  file.note(set('b', 2));
  await expect(file.change(set('a', 9))).rejects.toThrow('文件暂时无法写入');
  // The failed change leaves the state as it was before, while the note stays in it and waits for
  // a retry.
  expect(file.state).toEqual({ a: 1, b: 2 });
  await expect(file.flush()).rejects.toThrow('文件暂时无法写入');
  isHeld = false;
  await expect.poll(() => stored()).toEqual({ a: 1, b: 2 });
});

test('notes that are made while a change is under way are kept', async () => {
  await file.change(async (state) => {
    // The edit was given the state from before this note, so its result lacks "noted". The note is
    // applied again after the change is written.
    file.note(set('noted', 2));
    await fs.stat(dir);
    return { ...state, changed: 1 };
  });
  expect(file.state).toEqual({ changed: 1, noted: 2 });
  await file.close();
  expect(await stored()).toEqual({ changed: 1, noted: 2 });
});

test('changes through several instances, each for one operation, are all kept', async () => {
  const keys = ['a', 'b', 'c', 'd'];
  // The instances share one queue by path, so each reads what the one before has written. With
  // separate queues, they could all start from {} and the last would win.
  await Promise.all(keys.map((key) => open().change(set(key, 1))));
  expect(Object.keys(await stored())).toEqual(keys);
});

test.each([
  ['damaged', () => fs.writeFile(path, '{"a":')],
  ['empty', () => fs.writeFile(path, '')],
  ['of another kind', () => fs.writeFile(path, '[1]')],
  ['a folder', () => fs.mkdir(path)],
])('a file that is %s is set aside', async (_, damage) => {
  await damage();
  expect(await file.change(set('a', 1))).toEqual({ a: 1 });
  expect(await stored()).toEqual({ a: 1 });
  expect((await fs.readdir(dir)).toSorted()).toEqual(['state.json', expect.stringMatching(/^state\.json\.damaged-/)]);
});

test('closing writes the last notes and ignores later ones', async () => {
  // With a delay of a minute, only closing can write this note within the test.
  file.note(set('last', 1), 60_000);
  await file.close();
  file.note(set('late', 2));
  await expect(file.change(set('late', 2))).rejects.toThrow('用户已退出');
  expect(await stored()).toEqual({ last: 1 });
});
