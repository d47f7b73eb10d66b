/*
 * Runs installs, updates, uninstalls and listings on real folders and checks what is left on disk.
 * Most tests get a user folder from createUserFolder, fill it with writeFiles and read the result
 * back through its helpers. Failures, kills and departures of the user are brought about through
 * the hooks that the code under test accepts, such as rename, whileUnused, beforeInstall and
 * trash. Where a clean-up may end after the call that started it, the test polls the folder
 * instead of reading it once.
 */
import { chmodSync, cpSync, existsSync, mkdirSync, readFileSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { rename, stat, writeFile } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { describe, expect, test } from 'vitest';
import { parse } from 'yaml';
import { type PackFiles, buildPack, signPack } from '../../../../dev/cloud/gallery/packs.ts';
import { isValidSkillSlug } from '../folders.ts';
import { readSkillOrigin, writeSkillOrigin } from '../packs/origin.ts';
import { verifyPackSignature } from '../packs/signature.ts';
import { createWorkDir, sweepWorkDirs } from '../packs/unpack.ts';
import { createUserFolder, skillText, writeFiles } from '../testing/user-folder.ts';
import { parseSkillFrontmatter, withReadableFrontmatter } from './front-matter.ts';
import { addFolderDetails, readSkillStatus, scanNamedSkills, setSkillEnabled, uninstallSkill } from './installed.ts';
import { installLocalSkills, toSkillSlug } from './local-install.ts';
import { type InstallHooks, installMarketSkill } from './market-install.ts';
import { renameNamesakes } from './settle-name.ts';
import { type WhileUnused, installSkillFromDir, sweepStaleSkillDirs } from './swap.ts';

/**
 * The old version has a market marker and a node_modules folder, so that a test can tell whether
 * both survive a swap. The new version has neither and lies outside the skills folder.
 */
function withOldVersion() {
  const folder = createUserFolder();
  const marker = JSON.stringify({ source: 'market' });
  writeFiles(folder.skillsDir, {
    'a.b/SKILL.md': 'old',
    'a.b/.zarn-origin.json': marker,
    'a.b/node_modules/x.js': '',
  });
  return { ...folder, source: writeFiles(join(folder.dir, 'new'), { 'SKILL.md': 'new' }) };
}

describe('the swap', () => {
  test('leaves a working version wherever the process is killed', async () => {
    const { dir, userRoot, skillsDir, source, log, read } = withOldVersion();
    // What a kill leaves behind is the folder as it is between two renames.
    const snapshots: string[] = [];
    await installSkillFromDir(userRoot, 'a.b', source, log, {
      // The new version gets another source than the old one, which shows below that the text and
      // the marker change over together.
      complete: (folder) => writeSkillOrigin(folder, { source: 'builtin' }),
      async rename(from, to) {
        // The copy is made before the rename runs, so killed-0 is the untouched folder and
        // killed-1 the state after the first rename.
        snapshots.push(join(dir, `killed-${snapshots.length}`));
        cpSync(skillsDir, snapshots.at(-1)!, { recursive: true });
        await rename(from, to);
      },
    });
    expect(read('a.b/node_modules/x.js')).toBe('');
    // After the first rename there is no skill under its own name. This is the gap that the sweep
    // has to close, so the test makes sure that it was really caught.
    expect(existsSync(join(snapshots[1]!, 'a.b'))).toBe(false);
    for (const snapshot of snapshots) await sweepStaleSkillDirs(snapshot, log);
    const versions = snapshots.map((snapshot) => readFileSync(join(snapshot, 'a.b/SKILL.md'), 'utf8'));
    // Four renames give four snapshots. A kill before the first or second one ends with the old
    // version, and a later kill with the new one.
    expect(versions).toEqual(['old', 'old', 'new', 'new']);
    // The new version came without node_modules, so its presence in the last two snapshots means
    // that it was carried over.
    expect(snapshots.every((snapshot) => existsSync(join(snapshot, 'a.b/node_modules/x.js')))).toBe(true);
    const origins = await Promise.all(snapshots.map((snapshot) => readSkillOrigin(join(snapshot, 'a.b'))));
    expect(origins.map((origin) => origin?.source)).toEqual(['market', 'market', 'builtin', 'builtin']);
  });

  // The numbers are positions in the sequence of renames. With 0 nothing has moved yet; with 1 the
  // old version is already aside and has to be moved back; with 1 and 2 moving it back fails too.
  test.each([[[0]], [[1]], [[1, 2]]])('keeps the old version when the renames %j fail', async (failing) => {
    const { userRoot, skillsDir, source, log, read } = withOldVersion();
    let step = 0;
    const move = (from: string, to: string) =>
      failing.includes(step++) ? Promise.reject(new Error('busy')) : rename(from, to);
    await expect(installSkillFromDir(userRoot, 'a.b', source, log, { rename: move })).rejects.toThrow('busy');
    // When the way back failed as well, only the sweep can restore the folder. In the other cases
    // the install itself must leave nothing behind by the time it rejects.
    if (failing.length > 1) await sweepStaleSkillDirs(skillsDir, log);
    expect(readdirSync(skillsDir)).toEqual(['a.b']);
    expect(read('a.b/SKILL.md')).toBe('old');
  });

  test('changes nothing if the user leaves while it waits for its turn', async () => {
    const { userRoot, source, log, read, leave, user } = withOldVersion();
    // The signal is aborted when the turn has come but before the change runs, so a check made
    // only ahead of the wait would miss it.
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
    // A stage folder with the current time may belong to an install that is still running, so it
    // has to stay.
    const young = `.a.stage-${Date.now()}`;
    writeFiles(skillsDir, {
      '.a.old-1000000000/f': '1',
      '.a.old-1000000001/f': '2',
      '.a.stage-1000000002/f': '',
      [`${young}/f`]: '',
    });
    await sweepStaleSkillDirs(skillsDir, log);
    // Both old folders belong to the slug a. The one with the higher number, 1000000001, wins and
    // brings the file with 2.
    expect(read('a/f')).toBe('2');
    // The restored folder is there when the sweep returns, but the removal of leftovers may still
    // be going on.
    await expect.poll(() => readdirSync(skillsDir)).toEqual([young, 'a']);
  });

  test('the work folders of a killed run are removed, and no others', async () => {
    const { userRoot, log } = createUserFolder();
    // The first name has the form of a work folder with a time long past; notes doesn't have that
    // form and must be left alone.
    writeFiles(join(userRoot, 'tmp'), { 'skill-a-1000000000000-Ab1_cd/pack.zip': '', 'notes/a.txt': '' });
    const running = await createWorkDir(userRoot, 'skill-b');
    await sweepWorkDirs(userRoot, log);
    await expect.poll(() => readdirSync(join(userRoot, 'tmp'))).toEqual(['notes', basename(running)]);
  });

  test('refuses a slug that is no plain folder name, or is another skill on Windows', async () => {
    const { userRoot, source, log } = withOldVersion();
    // The filter keeps the slugs that are wrongly accepted, so a failure shows them by name.
    // Windows reserves NUL and com1 even with an extension, and drops a dot or space at the end of
    // a name.
    expect(
      ['', '..', '.a', 'a/b', 'a\\b', 'c:', 'NUL', 'com1.txt', 'a.', 'a ', 'skills_state.json'].filter(
        isValidSkillSlug,
      ),
    ).toEqual([]);
    // The folder a.b exists. Where the file system ignores case, A.b would be the same folder and
    // its install would overwrite another skill.
    await expect(installSkillFromDir(userRoot, 'A.b', source, log)).rejects.toThrow('仅大小写不同');
  });
});

describe('a market install', () => {
  const good = { 'top/SKILL.md': 'new' };
  // The pack that is signed and the pack that is served can differ, which is how a test makes a
  // changed download. The downloader ignores the URL and writes the served pack, so no network is
  // needed.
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
    // The extra file isn't covered by the signature, yet the install succeeds. What the check
    // leaves out must therefore be left out of the installed folder too.
    await install(folder, { ...good, 'top/__MACOSX/run.js': 'unsigned' }, good);
    expect(readdirSync(join(folder.skillsDir, 'a.b'))).toEqual(['.zarn-origin.json', 'SKILL.md']);
    expect(await readSkillOrigin(join(folder.skillsDir, 'a.b'))).toMatchObject({
      source: 'market',
      sourceUrl: 'https://h/p.zip',
    });
    // The grant is in the query of the pack's URL. The marker keeps the URL without its query, and
    // the log must not have it either.
    expect(folder.logged()).not.toContain('secret');
    await expect.poll(() => readdirSync(join(folder.userRoot, 'tmp'))).toEqual([]);
  });

  test("keeps the user's own skill in a folder with its slug, under a name of its own", async () => {
    const folder = createUserFolder();
    const own = skillText('minutes', '我司');
    // This folder has no marker, which makes it the user's own, and its name differs from the
    // market slug only in case.
    writeFiles(folder.skillsDir, { 'A.b/SKILL.md': own });
    await install(folder, { 'SKILL.md': skillText('minutes') });
    await renameNamesakes(folder.userRoot, 'a.b', () => undefined);
    // The market skill gets exactly its slug, since later updates go by it, and the user's folder
    // moves to the next free number. Its name in the front matter gets a number as well, while its
    // text stays.
    expect(readdirSync(folder.skillsDir)).toEqual(['a.b', 'a.b-2']);
    expect(folder.read('a.b/SKILL.md')).toBe(skillText('minutes'));
    expect(folder.read('a.b-2/SKILL.md')).toMatch(/^---\nname: minutes-2\n[^]*\n我司$/);
  });

  // A case without a third value is signed as it is served, because undefined selects the default
  // of that parameter.
  test.each<[string, PackFiles, PackFiles?]>([
    ['签名校验失败', { 'top/SKILL.md': 'changed' }, good],
    ['未找到 SKILL.md', { 'a/b/c/d/SKILL.md': '', '.hidden/SKILL.md': '' }],
    ['denied', good],
  ])('fails with "%s" and keeps the old version', async (message, served, signed) => {
    const folder = withOldVersion();
    // The hook rejects in all three cases, but the first two fail with messages of their own. So
    // the signature and the SKILL.md are checked before anyone is asked for permission.
    const beforeInstall = () => Promise.reject(new Error('denied'));
    await expect(install(folder, served, signed, { beforeInstall })).rejects.toThrow(message);
    expect(folder.read('a.b/SKILL.md')).toBe('old');
  });

  test('half of the signature material is a mismatch', async () => {
    const { signature, pubKey } = signPack(good);
    // Only a pack with neither value counts as unsigned. A missing or blank half is a mismatch, or
    // else removing one value would turn a signed pack into an unsigned one.
    const infos = [{ signature, pubKey }, { signature }, { signature: ' ', pubKey }, {}];
    const verdicts = await Promise.all(infos.map((info) => verifyPackSignature(buildPack(good), info)));
    expect(verdicts).toEqual(['verified', 'mismatch', 'mismatch', 'no-signature']);
  });
});

describe('a local install', () => {
  /** Returns a function that packs a skill into a ZIP file and installs it. */
  function setUp() {
    const folder = createUserFolder();
    const { dir, userRoot, log } = folder;
    const trash = join(dir, 'trash');
    const options = {
      connectorOfSkill: () => undefined,
      // Copies go under the same path relative to the user's root, so copying the trash back over
      // that root restores each folder to its place.
      trash: async (path: string) => cpSync(path, join(trash, relative(userRoot, path)), { recursive: true }),
    };
    const install = (path: string) => installLocalSkills(userRoot, path, log, options);
    const add = (file: string, files: PackFiles | string) => {
      // A plain string stands for a pack with just a SKILL.md at its top.
      writeFiles(dir, { [file]: buildPack(typeof files === 'string' ? { 'SKILL.md': files } : files) });
      return install(join(dir, file));
    };
    return { ...folder, install, add, trash };
  }

  // The folder of the restored version comes after the new one's, or before it.
  test.each(['周报', 'daily'])('replaces %s, whose old version is restored from the trash beside it', async (name) => {
    const { add, trash, read, userRoot, skillsDir, slugs } = setUp();
    await add('report.zip', skillText(name));
    await add('report.zip', skillText(name));
    // The second install replaced a version that the user hadn't changed, so there was nothing to
    // keep.
    expect(existsSync(trash)).toBe(false);
    // An edited text and an added file each make the folder the user's own work, which must reach
    // the trash before the replacement.
    writeFiles(skillsDir, { 'report/SKILL.md': skillText(name, '改过'), 'report/data/seen.json': '[1]' });
    expect(await add('report.zip', skillText(name, '新版'))).toMatchObject([{ isOldTrashed: true }]);
    expect(slugs()).toEqual(['report']);
    expect(read('report/SKILL.md')).toBe(skillText(name, '新版'));

    cpSync(trash, userRoot, { recursive: true });
    // The copy in the trash already has a number in its folder and front matter. For daily it
    // comes back as daily-2, which sorts before report, and for 周报 as 周报-2, which sorts after it.
    const restored = `${name}-2`;
    expect(slugs().sort()).toEqual([restored, 'report'].sort());
    expect(read(`${restored}/SKILL.md`)).toMatch(new RegExp(`^---\nname: ${restored}\n[^]*\n改过$`));
    expect(read(`${restored}/data/seen.json`)).toBe('[1]');
    // With the restored copy beside it, an update must still find report and not the copy.
    expect(await add('report.zip', skillText(name, '更新版'))).toMatchObject([{ slug: 'report', name }]);
  });

  test('never replaces a skill of another name, and updates one of the same name', async () => {
    const { add, read, slugs } = setUp();
    await add('Excel报销审核.zip', skillText('报销审核'));
    // Only the Latin part of the file name goes into the slug, so both files lead to Excel. The
    // skills have different names, so the second one gets Excel-2.
    expect(await add('Excel合同归档.zip', skillText('合同归档'))).toMatchObject([{ slug: 'Excel-2' }]);
    // The file name has nothing in common with the folder Excel; the skill is found by the name in
    // its front matter.
    await add('报销审核 (1).zip', skillText('报销审核', '新版'));
    expect(slugs()).toEqual(['Excel', 'Excel-2']);
    expect([read('Excel/SKILL.md'), read('Excel-2/SKILL.md')]).toEqual([
      skillText('报销审核', '新版'),
      skillText('合同归档'),
    ]);
  });

  test('shortens a long name only as much as a folder name needs, or to make room for a number', async () => {
    const { add } = setUp();
    const file = `${'a'.repeat(150)}.zip`;
    const slugs = [];
    // The installs run one after another because each slug depends on the folders that are already
    // there.
    for (const name of ['one', 'two', 'three'])
      slugs.push(...(await add(file, skillText(name))).map(({ slug }) => slug));
    // The first name is cut from 150 to 100 characters. The second skill finds that taken and
    // tries 96, which leaves room for a number but is still free without one. The third finds both
    // taken and becomes 96 characters plus -2.
    expect(slugs).toEqual(['a'.repeat(100), 'a'.repeat(96), `${'a'.repeat(96)}-2`]);
  });

  test("beside a market skill of the same name gets a name of its own, by which it's updated", async () => {
    const { skillsDir, userRoot, add, read, slugs } = setUp();
    const market = writeFiles(join(skillsDir, 'minutes'), { 'SKILL.md': skillText('minutes') });
    // The marker makes this the market's skill, which a local file must not replace even though
    // both have the same name.
    await writeSkillOrigin(market, { source: 'market' });
    expect(await add('minutes.zip', skillText('minutes', '我司'))).toMatchObject([{ name: 'minutes-2' }]);
    await setSkillEnabled(userRoot, 'minutes-2', false);
    // The file still says minutes. It has to update the user's minutes-2, found by the name it was
    // given at first, and not the market's skill.
    await add('我司纪要.zip', skillText('minutes', '我司，新版'));
    // This author really chose the name minutes-2. It equals the number name of another skill, so
    // the install must take a folder of its own instead of replacing that skill.
    await add('other.zip', skillText('minutes-2'));
    expect(slugs()).toEqual(['minutes', 'minutes-2', 'other']);
    expect(read('minutes/SKILL.md')).toBe(skillText('minutes'));
    expect(read('minutes-2/SKILL.md')).toMatch(/^---\nname: minutes-2\n[^]*\n我司，新版$/);
    expect(await readSkillStatus(userRoot, 'minutes')).toMatchObject({ isEnabled: true });
    // The switch is stored by name, so it has to survive the update of minutes-2 without spreading
    // to minutes.
    expect(await readSkillStatus(userRoot, 'minutes-2')).toMatchObject({ isEnabled: false });
  });

  test('of the installed folder itself keeps the skill', async () => {
    const { skillsDir, install, read, slugs } = setUp();
    // The source is also the target, so an install that cleared the target first would lose the
    // only copy.
    const dir = writeFiles(join(skillsDir, 'mine'), { 'SKILL.md': skillText('我的') });
    expect(await install(dir)).toMatchObject([{ slug: 'mine', name: '我的' }]);
    expect(slugs()).toEqual(['mine']);
    expect(read('mine/SKILL.md')).toBe(skillText('我的'));
  });

  test('installs every skill of a pack, or none if one is not valid', async () => {
    const { skillsDir, add } = setUp();
    // The folder of a skill can have further ones as examples.
    const example = { '技能包/leave/examples/SKILL.md': skillText('示例') };
    const pack = { '技能包/leave/SKILL.md': skillText('请假'), '技能包/more/travel/SKILL.md': skillText('差旅') };
    // One SKILL.md has no front matter. The skills folder must not even exist afterwards, so the
    // whole pack has to be checked before the first skill is put in place.
    await expect(add('技能包.zip', { ...pack, '技能包/buy/SKILL.md': '# 采购' })).rejects.toThrow(
      'buy：SKILL.md 校验失败',
    );
    expect(existsSync(skillsDir)).toBe(false);
    // The SKILL.md in examples lies inside a skill and is one of its files, so it doesn't become a
    // third skill.
    const installed = await add('技能包.zip', { ...pack, ...example });
    expect(installed.map(({ slug, name }) => `${slug} ${name}`).sort()).toEqual(['leave 请假', 'travel 差旅']);
  });

  test('keeps two skills of one name that come in the same pack, and updates both', async () => {
    const { add, read, slugs } = setUp();
    // The first round installs and the second one updates, with the same folders and names
    // expected both times.
    for (const texts of [
      ['人事部', '财务部'],
      ['人事部新版', '财务部新版'],
    ]) {
      const [first, second] = texts.map((text) => skillText('报销', text));
      const installed = await add('技能包.zip', {
        '人事部/claims/SKILL.md': first!,
        '财务部/claims/SKILL.md': second!,
      });
      expect(installed).toMatchObject([{ name: '报销' }, { name: '报销-2' }]);
      expect(slugs()).toEqual(['claims', 'claims-2']);
      // Both skills in the pack say 报销, so an update could mix them up. The last line of each file
      // shows that the first still goes to claims and the second to claims-2.
      expect(['claims', 'claims-2'].map((slug) => read(`${slug}/SKILL.md`).split('\n').at(-1))).toEqual(texts);
    }
  });

  test('leaves the file of a Windows editor as it was, also a read-only one', async () => {
    const { dir, install, read } = setUp();
    const source = writeFiles(join(dir, 'report'), { 'SKILL.md': `\uFEFF${skillText('日报')}` });
    // The install has to drop the byte order mark from its own copy even though the source can't
    // be written, and must leave the source alone.
    chmodSync(join(source, 'SKILL.md'), 0o444);
    await install(source);
    expect(read('report/SKILL.md')).toBe(skillText('日报'));
    expect(readFileSync(join(source, 'SKILL.md'), 'utf8')).toBe(`\uFEFF${skillText('日报')}`);
  });

  // Each case has a front matter that the agent couldn't use as it stands, and the description
  // that should come out. The list is valid YAML but no text; in the last case the folded lines
  // are correct and must survive the repair of the line after them.
  test.each([
    ['a colon', 'name: 周报\r\nversion: 1\r\ndescription: 写周报用: 按项目汇总', '写周报用: 按项目汇总'],
    ['a bracket', 'name: 周报\ndescription: [内部] 写周报', '[内部] 写周报'],
    ['a list', 'name: 周报\ndescription: [写周报]', '[写周报]'],
    ['more than one fault', 'name: 周报\nicon: "a" b\ndescription: 用: 时', '用: 时'],
    ['a quoted word', 'name: 周报\nversion: 1\ndescription: "周报" 助手', '"周报" 助手'],
    ['lines beside a wrong one', 'name: 周报\ndescription: >\n  写\n  周报\nhint: [a] [b]', '写 周报\n'],
  ])('makes a description with %s readable for the agent', async (_, block, description) => {
    const { add, read } = setUp();
    await add('report.zip', `---\n${block}\n---\n正文`);
    const [, written, body] = /^---\n(.*?)\n---\n(.*)$/s.exec(read('report/SKILL.md'))!;
    // A strict YAML parser reads the result, so a front matter that is still faulty throws here.
    expect(parse(written!)).toMatchObject({ name: '周报', description });
    expect(body).toBe('正文');
  });

  test('reads a file in the encoding of older Windows editors', async () => {
    const { add, read } = setUp();
    // The bytes in the middle aren't valid UTF-8, which tells the reader to try the older
    // encoding. The installed file is then written as UTF-8.
    const gbk = Buffer.concat([
      Buffer.from('---\nname: '),
      Buffer.from('c8d5b1a8', 'hex'),
      Buffer.from('\ndescription: x\n---\n'),
    ]);
    await add('report.zip', { 'SKILL.md': gbk });
    expect(read('report/SKILL.md')).toBe('---\nname: 日报\ndescription: x\n---\n');
  });

  test.each([
    ['missing', '文件不存在或无法读取'],
    ['a.txt', '仅支持文件夹或 .zip'],
    ['empty', '未找到 SKILL.md'],
    ['plain', 'SKILL.md 校验失败'],
    ['broken.zip', '安装包已损坏'],
  ])('of %s fails', async (name, message) => {
    const { dir, install } = setUp();
    // The name missing is left out on purpose. The folder empty has a file but no SKILL.md, and
    // plain has one without front matter.
    writeFiles(dir, { 'a.txt': '', 'empty/a': '', 'plain/SKILL.md': '# text', 'broken.zip': 'x' });
    await expect(install(join(dir, name))).rejects.toThrow(message);
  });

  // The last name has 101 characters. Cut to 100 it would end in a dot, which no slug may, so 99
  // remain. Names that leave nothing usable get eight hexadecimal digits instead.
  test.each([
    ['Daily Report.ZIP', /^Daily-Report$/],
    ['...hidden', /^hidden$/],
    ['a..b', /^skill-[\da-f]{8}$/],
    ['日报', /^skill-[\da-f]{8}$/],
    [`${'a'.repeat(99)}.b`, /^a{99}$/],
  ])('derives a slug from %s', (name, slug) => expect(toSkillSlug(name)).toMatch(slug));

  // A name such as 007 must stay text and not become the number 7. An empty name makes the whole
  // front matter invalid, so the result is null.
  test.each([
    ['name: 007\r\ndescription: >\r\n  two\r\n  lines', { name: '007', givenName: '007', description: 'two lines' }],
    ['name: "a"\ndescription: use: when', { name: 'a', givenName: 'a', description: 'use: when' }],
    ['name:\ndescription: b', null],
  ])('reads the front matter %j', (block, expected) => {
    expect(parseSkillFrontmatter(`\uFEFF\n---\n${block}\n---\n`)).toEqual(expected);
  });
});

test("only what is not valid changes in the author's front matter", () => {
  const text = (name: string, hint: string, more = '') =>
    `---\nname: ${name}\nargument-hint: ${hint}\n# 说明\ntools:\n- Read\ndescription: 写周报\n${more}---\n正文`;
  // The hint starts like a YAML list but has more text after it, so it is the one value that needs
  // quotes. The comment, the list and the order of the keys have to stay.
  const written = text('周报', '[file] [options]');
  expect(withReadableFrontmatter(written, '周报')).toBe(text('周报', '"[file] [options]"'));
  // A rename also records the author's name in a new last key, from which later reads get
  // givenName.
  const renamed = text('周报-2', '"[file] [options]"', 'original-name: 周报\n');
  expect(withReadableFrontmatter(written, '周报-2')).toBe(renamed);
});

// In these forms a rename can't simply replace one line that begins with name: the keys are
// indented, sit in one flow mapping, or occur twice.
test.each([
  ' name: 周报\n description: 写周报',
  '{ name: 周报, description: 写周报 }',
  'name: 周报\nname: 周报\ndescription: 写周报',
])('a skill with the front matter %j can be renamed', (block) => {
  const renamed = withReadableFrontmatter(`---\n${block}\n---\n正文`, '周报-2');
  expect(parseSkillFrontmatter(renamed)).toEqual({ name: '周报-2', givenName: '周报', description: '写周报' });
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
  // Of the two folders named drive only this one has the built-in marker. The other has none, so
  // it counts as the user's own.
  await writeSkillOrigin(join(skillsDir, 'drive'), { source: 'builtin' });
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
  // The first of these names its folder and the second doesn't. Slugs are matched before names, so
  // fake is taken by its own entry and the plain drive gets the folder that is left.
  const listed = [...skills, { ...drive, slug: 'fake' }, drive];
  // The result keeps the order of the agent's list. A skill without a folder, here elsewhere,
  // comes back unchanged, and a slug is added only where the folder and the name differ.
  expect(await addFolderDetails(userRoot, listed, new Set(['drive']), inspection)).toEqual([
    // A skill that lacks a package can still be used.
    { ...skills[0], id: 'web', slug: 'web', source: 'market', ready: true, missing: ['pandas'] },
    skills[1],
    skills[2],
    { ...skills[3], connectorId: 'github' },
    { ...drive, id: 'fake', slug: 'fake', source: 'local' },
    drive,
  ]);
});

test('an uninstall deletes this skill and none of the same name, spares built-in ones and leaves nothing to restore', async () => {
  const { userRoot, skillsDir, log, slugs } = createUserFolder();
  const trash = async () => {};
  writeFiles(skillsDir, {
    'mine/SKILL.md': skillText('周报'),
    'also-mine/SKILL.md': skillText('周报'),
    [`.mine.old-${Date.now()}/SKILL.md`]: '',
    'core/SKILL.md': skillText('核心'),
  });
  // The marker says market, but the slug is in the built-in set, and with any marker that is
  // enough to protect the folder.
  await writeSkillOrigin(join(skillsDir, 'core'), { source: 'market' });
  const changed: string[] = [];
  const whileUnused: WhileUnused = (slug, change) => {
    changed.push(slug);
    return change();
  };
  const uninstall = (id: string) => uninstallSkill(userRoot, id, new Set(['core']), log, { trash, whileUnused });
  await expect(uninstall('core')).rejects.toThrow('内置技能不可卸载');
  // The id is only compared with the folders found by the scan, so a path such as .. matches none
  // and reaches no file operation.
  await expect(uninstall('..')).rejects.toThrow('技能不存在');
  await uninstall('mine');
  // The leftover old version of mine would be restored by this sweep if the uninstall had removed
  // only the folder itself.
  await sweepStaleSkillDirs(skillsDir, log);
  expect(slugs()).toEqual(['also-mine', 'core']);
  // The refused uninstalls never got as far as waiting for a skill to be unused.
  expect(changed).toEqual(['mine']);
});

test('a copy for the trash takes no room, and is listed only when it is complete', async () => {
  const { dir, userRoot, skillsDir, log, slugs } = createUserFolder();
  const data = Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`mine/${index}.csv`, '']));
  writeFiles(skillsDir, { 'mine/SKILL.md': skillText('mine'), ...data });
  const sizes = new Set<number>();
  // Counts the files of each visible folder while the uninstall runs, so a half-made copy or a
  // half-deleted skill would add a size other than 201.
  const count = () => {
    for (const slug of slugs()) {
      try {
        sizes.add(readdirSync(join(skillsDir, slug)).length);
      } catch {
        // It has just gone.
      }
    }
  };
  const inodeIn = async (folder: string) => (await stat(join(folder, '0.csv'))).ino;
  const trash = async (path: string) => {
    // The disk may be full.
    expect(await inodeIn(path)).toBe(await inodeIn(join(skillsDir, 'mine')));
    await rename(path, join(dir, 'trashed'));
  };
  let isOver = false;
  // The flag is set on failure too, so the loop below ends and the later await reports the error.
  const uninstalled = uninstallSkill(userRoot, 'mine', new Set(), log, { trash }).finally(() => (isOver = true));
  while (!isOver) {
    count();
    // Lets pending file operations go on between two samples; without it the loop would block the
    // uninstall for good.
    await setImmediate();
  }
  await uninstalled;
  // The 200 data files and the SKILL.md make 201, and no other number may ever have been seen.
  expect([...sizes]).toEqual([201]);
  expect(readdirSync(join(dir, 'trashed'))).toHaveLength(201);
});

test("an uninstall keeps the user's own skill, and one that they have changed, in the trash", async () => {
  const { userRoot, skillsDir, log, slugs, read } = createUserFolder();
  const names = ['mine', 'changed', 'extended', 'unchanged'];
  for (const name of names) writeFiles(skillsDir, { [`${name}/SKILL.md`]: skillText(name) });
  // The markers are written before the changes below, so those changes count as the user's. The
  // first skill gets no marker and is the user's own as a whole.
  for (const name of names.slice(1)) await writeSkillOrigin(join(skillsDir, name), { source: 'market' });
  writeFiles(skillsDir, { 'changed/SKILL.md': skillText('changed', '我的规则'), 'extended/template.md': '模板' });
  const trashed = join(userRoot, 'trash');
  const trash = async (path: string) => cpSync(path, join(trashed, basename(path)), { recursive: true });
  for (const name of names) await uninstallSkill(userRoot, name, new Set(), log, { trash });
  expect(slugs()).toEqual([]);

  // The market's version may be back before the user's own.
  writeFiles(skillsDir, { 'changed/SKILL.md': skillText('changed') });
  cpSync(trashed, skillsDir, { recursive: true });
  const restored = (await scanNamedSkills(userRoot)).map(({ name }) => name);
  // The user's own skill keeps its name, since nobody else offers it. The copies of market skills
  // get a number because the market's version may return. The unchanged skill isn't here, as it
  // was deleted without a copy.
  expect(restored.sort()).toEqual(['changed', 'changed-2', 'extended-2', 'mine']);
  expect(read('changed-2/SKILL.md')).toContain('我的规则');
  expect(read('extended-2/template.md')).toBe('模板');
  for (const slug of slugs()) rmSync(join(skillsDir, slug), { recursive: true });

  writeFiles(userRoot, { 'elsewhere/SKILL.md': skillText('linked') });
  mkdirSync(join(skillsDir, 'linked'));
  // The skill's file is only a link to a file outside its folder, and the uninstall has to cope
  // with that as well.
  symlinkSync(join(userRoot, 'elsewhere/SKILL.md'), join(skillsDir, 'linked/SKILL.md'));
  await uninstallSkill(userRoot, 'linked', new Set(), log, { trash });
  expect(slugs()).toEqual([]);

  writeFiles(skillsDir, { 'mine/SKILL.md': skillText('mine') });
  const full = () => Promise.reject(new Error('回收站已满'));
  // The copy goes to the trash before anything is deleted, so a full trash stops the uninstall
  // with the skill still in place and no copy listed beside it.
  await expect(uninstallSkill(userRoot, 'mine', new Set(), log, { trash: full })).rejects.toThrow('回收站已满');
  expect(slugs()).toEqual(['mine']);
});
