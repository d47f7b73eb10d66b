/*
 * Checks what syncing and plug-in switches do to a user's skills folder, depending on where each
 * copy came from. Each test creates its own folder, ships a set of skills, runs
 * ensureBuiltinSkills and compares the returned slugs or the files. A later ship call replaces the
 * earlier set, so a slug that it leaves out counts as retired.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readSkillOrigin, writeSkillOrigin } from '../packs/origin.ts';
import { createUserFolder, skillText, writeFiles } from '../testing/user-folder.ts';
import { readDockPluginSkillState, setPluginEnabled } from './plugin-skills.ts';
import { ensureBuiltinSkills } from './sync.ts';

/**
 * Made of letters, so that the upper-case form used further down really is a different string.
 */
const MD5 = 'a'.repeat(32);

test('copies what is new, changed or deleted, and nothing else', async () => {
  const folder = createUserFolder();
  folder.ship({ slug: 'a' }, { slug: 'b' }, { slug: 'c' });
  expect(await ensureBuiltinSkills(folder)).toEqual(['a', 'b', 'c']);
  // Nothing has changed since the first run, so nothing is copied.
  expect(await ensureBuiltinSkills(folder)).toEqual([]);
  // Skill a gains a file but no new version, so the change has to be noticed by content.
  folder.ship({ slug: 'a', files: { 'more.md': '' } }, { slug: 'b' }, { slug: 'c' });
  // Deletes the user's copy while c is still shipped, so the next sync has to bring it back.
  rmSync(join(folder.skillsDir, 'c'), { recursive: true });
  expect(await ensureBuiltinSkills(folder)).toEqual(['a', 'c']);
});

test('a market copy that the user has changed is not taken back, and so not overwritten', async () => {
  const folder = createUserFolder();
  const dir = writeFiles(join(folder.skillsDir, 'a'), { 'SKILL.md': 'market' });
  await writeSkillOrigin(dir, { source: 'market', packMd5: MD5 });
  // Edited after the marker was written, so the folder no longer holds what the marker stands for.
  writeFiles(dir, { 'SKILL.md': 'adapted' });
  // The pack matches the marker, which leaves the edit as the only reason not to take the copy
  // back.
  folder.ship({ slug: 'a', packMd5: MD5 });
  await ensureBuiltinSkills(folder);
  // The second run starts from whatever the first one recorded, and must not overwrite the copy
  // either.
  await ensureBuiltinSkills(folder);
  expect(folder.read('a/SKILL.md')).toBe('adapted');
});

test('a market copy is never overwritten or retired, and is taken back once its pack is shipped', async () => {
  const folder = createUserFolder();
  folder.ship({ slug: 'a' }, { slug: 'b' });
  await ensureBuiltinSkills(folder);
  for (const slug of ['a', 'b']) {
    await writeSkillOrigin(writeFiles(join(folder.skillsDir, slug), { 'SKILL.md': 'market' }), {
      source: 'market',
      packMd5: MD5,
    });
  }
  // Tries both dangers at once: a has a newer version, and b is no longer shipped.
  folder.ship({ slug: 'a', version: '2' });
  await ensureBuiltinSkills(folder);
  expect([folder.read('a/SKILL.md'), folder.read('b/SKILL.md')]).toEqual(['market', 'market']);
  // The marker holds the lower-case form, so this also checks that case doesn't matter.
  folder.ship({ slug: 'a', version: '3', packMd5: MD5.toUpperCase() });
  // Taking the copy back changes its marker but isn't reported as a copied skill.
  expect(await ensureBuiltinSkills(folder)).toEqual([]);
  expect(await readSkillOrigin(join(folder.skillsDir, 'a'))).toMatchObject({ source: 'builtin' });
});

test('a retired skill stays until its successor is there, and the rest of the registry is kept', async () => {
  const folder = createUserFolder();
  // An unknown key, a marketplace list and an entry whose name can't be a skill folder must all
  // survive the sync.
  const own = { extra: 1, marketplaces: ['m'], installed_plugins: [{ name: '..', source: 'builtin' }] };
  writeFiles(folder.skillsDir, { 'skills_state.json': JSON.stringify(own) });
  folder.ship({ slug: 'old' });
  await ensureBuiltinSkills(folder);
  folder.ship({ slug: 'new' });
  const options = { ...folder, successors: new Map([['old', 'new']]) };
  // While the successor is switched off it isn't installed, so the old skill has to stay.
  await ensureBuiltinSkills({ ...options, disabledSlugs: new Set(['new']) });
  expect(folder.slugs()).toEqual(['old']);
  await ensureBuiltinSkills(options);
  expect(folder.slugs()).toEqual(['new']);
  // The array must match in length too, so this also proves that no entry for the old skill is
  // left.
  expect(JSON.parse(folder.read('skills_state.json'))).toMatchObject({
    ...own,
    installed_plugins: [{ name: '..' }, { name: 'new', marketplace: 'builtin', version: '1', commit: '' }],
  });
});

test("the user's own skill is never taken for the built-in one whose folder it has", async () => {
  const folder = createUserFolder();
  const { skillsDir, dir, read, slugs } = folder;
  // Writes no origin marker, which is what makes the skill the user's own.
  const own = () => writeFiles(skillsDir, { 'a/SKILL.md': '我的' });
  const set = (enabled: boolean) =>
    setPluginEnabled(
      { id: 'p', enabled, skills: ['a'] },
      { ...folder, dataDir: dir, ownership: new Map([['p', ['a']]]) },
    );
  folder.ship({ slug: 'a' }, { slug: 'b' });
  await ensureBuiltinSkills(folder);
  await set(false);
  own();
  // The first switch-off removed the built-in copy. This one finds the user's skill in the same
  // folder and must leave it.
  await set(false);
  expect(read('a/SKILL.md')).toBe('我的');
  await set(true);
  // The built-in skill gets its folder back, and the user's skill moves to a-2 instead of being
  // lost.
  expect([read('a/SKILL.md'), read('a-2/SKILL.md')]).toEqual([skillText('a', '1'), '我的']);

  rmSync(join(skillsDir, 'a'), { recursive: true });
  own();
  // Now a is retired while its folder holds the user's own skill, which must not be removed as an
  // old built-in one.
  folder.ship({ slug: 'b' });
  await ensureBuiltinSkills(folder);
  expect(slugs()).toEqual(['a', 'a-2', 'b']);
});

test('a registry that does not parse is left alone', async () => {
  const folder = createUserFolder();
  writeFiles(folder.skillsDir, { 'skills_state.json': '{"marketplaces": [' });
  folder.ship({ slug: 'a' });
  // The broken registry doesn't keep the skill from being installed.
  expect(await ensureBuiltinSkills(folder)).toEqual(['a']);
  expect(folder.read('skills_state.json')).toBe('{"marketplaces": [');
});

test("a plug-in's switch removes and restores its own skills only", async () => {
  const folder = createUserFolder();
  folder.ship({ slug: 'a' }, { slug: 'b' });
  // Reads the switches anew on each run, so that the latest choice takes effect.
  const sync = async () =>
    ensureBuiltinSkills({ ...folder, disabledSlugs: await readDockPluginSkillState(folder.dir, folder.log) });
  const set = (enabled: boolean, skills: string[]) =>
    setPluginEnabled(
      { id: 'p', enabled, skills },
      { ...folder, dataDir: folder.dir, ownership: new Map([['p', ['a']]]) },
    );
  await sync();
  // One foreign slug refuses the whole request, so a isn't removed either.
  expect(await set(false, ['a', 'b'])).toEqual({ ok: false, error: '技能 b 不属于插件 p 的搭载清单' });
  expect(await set(false, ['a'])).toEqual({ ok: true });
  await sync();
  expect(folder.slugs()).toEqual(['b']);
  await set(true, ['a']);
  // The files are back before any sync has run, and the sync after it finds nothing left to do.
  expect(folder.read('a/SKILL.md')).toBe(skillText('a', '1'));
  expect(await sync()).toEqual([]);
});
