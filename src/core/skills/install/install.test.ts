import { cpSync, existsSync, readFileSync, readdirSync } from 'node:fs';
import { rename, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { type PackFiles, buildPack, signPack } from '../../../../dev/cloud/gallery/packs.ts';
import { isValidSkillSlug } from '../folders.ts';
import { readSkillOrigin, writeSkillOrigin } from '../packs/origin.ts';
import { verifyPackSignature } from '../packs/signature.ts';
import { createWorkDir, sweepWorkDirs } from '../packs/unpack.ts';
import { createUserFolder, skillText, writeFiles } from '../testing/user-folder.ts';
import { parseSkillFrontmatter } from './front-matter.ts';
import { addFolderDetails, uninstallSkill } from './installed.ts';
import { installLocalSkill, toSkillSlug } from './local-install.ts';
import { type InstallHooks, installMarketSkill } from './market-install.ts';
import { type WhileUnused, installSkillFromDir, sweepStaleSkillDirs } from './swap.ts';

function withOldVersion() {
  const folder = createUserFolder();
  writeFiles(folder.skillsDir, { 'a.b/SKILL.md': 'old', 'a.b/node_modules/x.js': '' });
  return { ...folder, source: writeFiles(join(folder.dir, 'new'), { 'SKILL.md': 'new' }) };
}

describe('the swap', () => {
  test('leaves a working version wherever the process is killed', async () => {
    const { dir, userRoot, skillsDir, source, log, read } = withOldVersion();
    // What a kill leaves behind is the folder as it is between two renames.
    const snapshots: string[] = [];
    await installSkillFromDir(userRoot, 'a.b', source, log, {
      complete: (folder) => writeSkillOrigin(folder, { source: 'market' }),
      async rename(from, to) {
        snapshots.push(join(dir, `killed-${snapshots.length}`));
        cpSync(skillsDir, snapshots.at(-1)!, { recursive: true });
        await rename(from, to);
      },
    });
    expect(read('a.b/node_modules/x.js')).toBe('');
    expect(existsSync(join(snapshots[1]!, 'a.b'))).toBe(false);
    for (const snapshot of snapshots) await sweepStaleSkillDirs(snapshot, log);
    const versions = snapshots.map((snapshot) => readFileSync(join(snapshot, 'a.b/SKILL.md'), 'utf8'));
    expect(versions).toEqual(['old', 'old', 'new', 'new']);
    expect(snapshots.every((snapshot) => existsSync(join(snapshot, 'a.b/node_modules/x.js')))).toBe(true);
    const origins = await Promise.all(snapshots.map((snapshot) => readSkillOrigin(join(snapshot, 'a.b'))));
    expect(origins.map((origin) => origin?.source)).toEqual([undefined, undefined, 'market', 'market']);
  });

  test.each([[[0]], [[1]], [[1, 2]]])('keeps the old version when the renames %j fail', async (failing) => {
    const { userRoot, skillsDir, source, log, read } = withOldVersion();
    let step = 0;
    const move = (from: string, to: string) =>
      failing.includes(step++) ? Promise.reject(new Error('busy')) : rename(from, to);
    await expect(installSkillFromDir(userRoot, 'a.b', source, log, { rename: move })).rejects.toThrow('busy');
    if (failing.length > 1) await sweepStaleSkillDirs(skillsDir, log);
    expect(readdirSync(skillsDir)).toEqual(['a.b']);
    expect(read('a.b/SKILL.md')).toBe('old');
  });

  test('changes nothing if the user leaves while it waits for its turn', async () => {
    const { userRoot, source, log, read, leave, user } = withOldVersion();
    const whileUnused: WhileUnused = (_slug, change) => {
      leave.abort();
      return change();
    };
    const installed = installSkillFromDir(userRoot, 'a.b', source, log, { whileUnused, signal: user.signal });
    await expect(installed).rejects.toThrow('aborted');
    expect(read('a.b/SKILL.md')).toBe('old');
  });

  test('the sweep restores the newest old version and removes only stale leftovers', async () => {
    const { skillsDir, log, read } = createUserFolder();
    const young = `.a.stage-${Date.now()}`;
    writeFiles(skillsDir, {
      '.a.old-1000000000/f': '1',
      '.a.old-1000000001/f': '2',
      '.a.stage-1000000002/f': '',
      [`${young}/f`]: '',
    });
    await sweepStaleSkillDirs(skillsDir, log);
    expect(read('a/f')).toBe('2');
    await expect.poll(() => readdirSync(skillsDir)).toEqual([young, 'a']);
  });

  test('the work folders of a killed run are removed, and no others', async () => {
    const { userRoot, log } = createUserFolder();
    writeFiles(join(userRoot, 'tmp'), { 'skill-a-1000000000000-Ab1_cd/pack.zip': '', 'notes/a.txt': '' });
    const running = await createWorkDir(userRoot, 'skill-b');
    await sweepWorkDirs(userRoot, log);
    await expect.poll(() => readdirSync(join(userRoot, 'tmp'))).toEqual(['notes', basename(running)]);
  });

  test('refuses a slug that is no plain folder name, or is another skill on Windows', async () => {
    const { userRoot, source, log } = withOldVersion();
    expect(
      ['', '..', '.a', 'a/b', 'a\\b', 'c:', 'NUL', 'com1.txt', 'a.', 'a ', 'skills_state.json'].filter(
        isValidSkillSlug,
      ),
    ).toEqual([]);
    await expect(installSkillFromDir(userRoot, 'A.b', source, log)).rejects.toThrow('仅大小写不同');
  });
});

describe('a market install', () => {
  const good = { 'top/SKILL.md': 'new' };
  function install(
    folder: ReturnType<typeof createUserFolder>,
    served: PackFiles,
    signed = served,
    hooks?: InstallHooks,
  ) {
    const { signature, pubKey } = signPack(signed);
    const input = {
      slug: 'a.b',
      name: 'A',
      packUrl: 'https://h/p.zip?grant=secret',
      signature,
      signaturePubKey: pubKey,
    };
    return installMarketSkill(
      folder.userRoot,
      input,
      folder.log,
      (_url, file) => writeFile(file, buildPack(served)),
      hooks,
    );
  }

  test('installs only what is signed, and keeps the grant out of the log and the marker', async () => {
    const folder = createUserFolder();
    await install(folder, { ...good, 'top/__MACOSX/run.js': 'unsigned' }, good);
    expect(readdirSync(join(folder.skillsDir, 'a.b'))).toEqual(['.zarn-origin.json', 'SKILL.md']);
    expect(await readSkillOrigin(join(folder.skillsDir, 'a.b'))).toMatchObject({
      source: 'market',
      sourceUrl: 'https://h/p.zip',
    });
    expect(folder.logged()).not.toContain('secret');
    await expect.poll(() => readdirSync(join(folder.userRoot, 'tmp'))).toEqual([]);
  });

  test.each<[string, PackFiles, PackFiles?]>([
    ['签名校验失败', { 'top/SKILL.md': 'changed' }, good],
    ['未找到 SKILL.md', { 'a/b/c/d/SKILL.md': '', '.hidden/SKILL.md': '' }],
    ['denied', good],
  ])('fails with "%s" and keeps the old version', async (message, served, signed) => {
    const folder = withOldVersion();
    const beforeInstall = () => Promise.reject(new Error('denied'));
    await expect(install(folder, served, signed, { beforeInstall })).rejects.toThrow(message);
    expect(folder.read('a.b/SKILL.md')).toBe('old');
  });

  test('half of the signature material is a mismatch', async () => {
    const { signature, pubKey } = signPack(good);
    const infos = [{ signature, pubKey }, { signature }, { signature: ' ', pubKey }, {}];
    const verdicts = await Promise.all(infos.map((info) => verifyPackSignature(buildPack(good), info)));
    expect(verdicts).toEqual(['verified', 'mismatch', 'mismatch', 'no-signature']);
  });
});

describe('a local install', () => {
  test('of the installed folder itself keeps the skill and drops its marker', async () => {
    const { userRoot, skillsDir, log, read } = createUserFolder();
    const dir = writeFiles(join(skillsDir, 'mine'), { 'SKILL.md': skillText('我的') });
    await writeSkillOrigin(dir, { source: 'market' });
    expect(await installLocalSkill(userRoot, dir, log)).toMatchObject({ slug: 'mine', name: '我的' });
    expect(read('mine/SKILL.md')).toBe(skillText('我的'));
    expect(await readSkillOrigin(dir)).toBeNull();
  });

  test('begins with the front matter, and leaves the file of a Windows editor as it was', async () => {
    const { dir, userRoot, log, read } = createUserFolder();
    const source = writeFiles(join(dir, 'report'), { 'SKILL.md': `\uFEFF${skillText('日报')}` });
    await installLocalSkill(userRoot, source, log);
    expect(read('report/SKILL.md')).toBe(skillText('日报'));
    expect(readFileSync(join(source, 'SKILL.md'), 'utf8')).toBe(`\uFEFF${skillText('日报')}`);
  });

  test.each([
    ['missing', '文件不存在或无法读取'],
    ['a.txt', '仅支持文件夹或 .zip'],
    ['empty', '未找到 SKILL.md'],
    ['plain', 'SKILL.md 校验失败'],
    ['broken.zip', '安装包已损坏'],
  ])('of %s fails', async (name, message) => {
    const { dir, userRoot, log } = createUserFolder();
    writeFiles(dir, { 'a.txt': '', 'empty/a': '', 'plain/SKILL.md': '# text', 'broken.zip': 'x' });
    await expect(installLocalSkill(userRoot, join(dir, name), log)).rejects.toThrow(message);
  });

  test.each([
    ['Daily Report.ZIP', /^Daily-Report$/],
    ['...hidden', /^hidden$/],
    ['a..b', /^skill-[\da-f]{8}$/],
    ['日报', /^skill-[\da-f]{8}$/],
    [`${'a'.repeat(99)}.b`, /^a{99}$/],
  ])('derives a slug from %s', (name, slug) => expect(toSkillSlug(name)).toMatch(slug));

  test.each([
    ['name: 007\r\ndescription: >\r\n  two\r\n  lines', { name: '007', description: 'two lines' }],
    ['name: "a"\ndescription: use: when', { name: 'a', description: 'use: when' }],
    ['name:\ndescription: b', null],
  ])('reads the front matter %j', (block, expected) => {
    expect(parseSkillFrontmatter(`\uFEFF\n---\n${block}\n---\n`)).toEqual(expected);
  });
});

test('a listed skill gets its owner and folder name even if the agent gives only its own name', async () => {
  const { userRoot, skillsDir } = createUserFolder();
  writeFiles(skillsDir, {
    'web/SKILL.md': skillText('网页'),
    'web/requirements.txt': 'httpx\npandas',
    'mine/SKILL.md': skillText('mine'),
    'gh/SKILL.md': skillText('gh'),
    'fake/SKILL.md': skillText('drive'),
    'drive/SKILL.md': skillText('drive'),
  });
  await writeSkillOrigin(join(skillsDir, 'web'), { source: 'market' });
  const flags = { enabled: true, ready: true, modelVisible: true, userInvocable: true, commandVisible: true };
  const skills = ['网页', 'mine', 'elsewhere', 'gh'].map((name) => ({
    ...flags,
    id: name,
    name,
    description: '',
    source: 'local' as const,
  }));
  const inspection = {
    connectorOfSkill: (folder: string) => (folder === join(skillsDir, 'gh') ? 'github' : undefined),
    pythonPackages: async () => new Set(['httpx']),
  };
  const drive = { ...skills[0]!, id: 'drive', name: 'drive', source: 'builtin' as const };
  const listed = [...skills, { ...drive, slug: 'fake' }, drive];
  expect(await addFolderDetails(userRoot, listed, new Set(['drive']), inspection)).toEqual([
    { ...skills[0], slug: 'web', source: 'market', ready: false, missing: ['pandas'] },
    skills[1],
    skills[2],
    { ...skills[3], connectorId: 'github' },
    { ...drive, slug: 'fake', source: 'local' },
    drive,
  ]);
});

test('an uninstall finds the folder by name, spares built-in skills and leaves nothing to restore', async () => {
  const { userRoot, skillsDir, log, slugs } = createUserFolder();
  writeFiles(skillsDir, {
    'mine/SKILL.md': skillText('../core'),
    [`.mine.old-${Date.now()}/SKILL.md`]: '',
    'core/SKILL.md': skillText('核心'),
  });
  const changed: string[] = [];
  const whileUnused: WhileUnused = (slug, change) => {
    changed.push(slug);
    return change();
  };
  const uninstall = (id: string) => uninstallSkill(userRoot, id, new Set(['core']), log, { whileUnused });
  await expect(uninstall('核心')).rejects.toThrow('内置技能不可卸载');
  await expect(uninstall('..')).rejects.toThrow('技能不存在');
  await uninstall('../core');
  await sweepStaleSkillDirs(skillsDir, log);
  expect(slugs()).toEqual(['core']);
  expect(changed).toEqual(['mine']);
});
