/*
 * Tests reading and saving of the user's files, backups of what a turn replaces, upload permission
 * and the cleanup of pasted images. They work on real files in a temporary home folder that is
 * created before and removed after each test. Two helpers supply the objects under test: one
 * builds the file access with stubbed surroundings, the other builds the store of user saves on
 * that home folder. A second store on the same folder plays the part of a restarted program.
 */
import { mkdir, mkdtemp, readFile, readdir, rename, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import systemPath, { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { AuditInput } from '#core/base';
import { OfficeReader } from '#core/previews';
import { TurnRegister } from '#core/turns';
import { FolderRules } from '#core/workspaces';
import { UploadAdmissions } from './admissions.ts';
import { OpenFiles, type OpenFilesDeps } from './open-files.ts';
import { PastedImages } from './pasted-images.ts';
import { UserSaves } from './user-saves.ts';

const folders = new FolderRules(systemPath);
let home: string;
let audits: string[];

// Each a.txt contains the name of its folder, so the text that a test reads shows which folder the
// path was resolved to.
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'user-files-'));
  audits = [];
  for (const folder of ['work', 'project', 'downloads', 'elsewhere']) {
    await mkdir(join(home, folder));
    await writeFile(join(home, folder, 'a.txt'), folder);
  }
});
afterEach(() => rm(home, { recursive: true, force: true }));

/**
 * By default, workspace w is the work folder, a conversation's folder is project, and the safety
 * check rejects paths containing work/a. A test overrides only what it needs to change.
 */
const openFiles = (more: Partial<OpenFilesDeps> = {}) =>
  new OpenFiles({
    folders,
    office: new OfficeReader({ encoder: { encodeOfficePreview: async () => '' }, logOfficePreview: () => {} }),
    log: {
      warn: () => {},
      // Shortens an audit to one line: event, result, and then the error code or, without one, the
      // name of the first detail. That detail shows by which way access was granted.
      writeAudit: ({ event, result, errorCode, details }: AuditInput) =>
        void audits.push([event, result, errorCode ?? Object.keys(details ?? {})[0]].join(' ')),
    },
    safety: { isRejectedFilePath: (path) => /work[\\/]a/.test(path), checkFile: async () => 'accept' },
    isFileAccessGuardEnabled: true,
    workspaces: {
      list: async () => [{ id: 'w', name: 'w', hostPath: join(home, 'work'), runtimePath: join(home, 'work') }],
      previewExtraRoots: () => [],
    },
    resolveConversationProjectDir: async () => join(home, 'project'),
    userRoot: () => undefined,
    downloadFolders: () => [join(home, 'downloads')],
    saves: () => undefined,
    ...more,
  });

test('resolves files only within allowed folders and audits each attempt', async () => {
  const files = openFiles();
  const read = async (workspaceId: string, path: string, conversationId?: string) => {
    const result = await files.readPreview(workspaceId, path, conversationId);
    // Popping the audit ties it to this read. The operands are evaluated in order after the read
    // has finished.
    return [result.ok ? result.content : result.error, audits.pop()];
  };
  const event = 'file.read-preview';
  // The id is accepted with spaces around it: the read gets as far as the safety check, which
  // rejects the file, instead of failing for lack of a workspace.
  expect(await read(' w ', 'a.txt')).toEqual(['文件非法，暂不支持加载', `${event} denied RISK_REJECTED`]);
  expect(await read('', 'a.txt', 'c')).toEqual(['project', `${event} success conversationId`]);
  expect(await read('', join(home, 'downloads/a.txt'), 'c')).toEqual(['downloads', `${event} success cloudFile`]);
  const elsewhere = join(home, 'elsewhere/a.txt');
  // An unknown workspace id doesn't open up files elsewhere, even with a conversation given.
  expect(await read('gone', elsewhere, 'c')).toEqual(['请先选择工作空间', `${event} denied WORKSPACE_REQUIRED`]);
  // Only existing files outside the conversation's folder and the downloads count as outside. The
  // missing none.txt isn't reported, and work/a.txt is outside only as long as its workspace isn't
  // named.
  const outsideFiles = ['work/a.txt', 'project/a.txt', 'downloads/a.txt', 'elsewhere/a.txt', 'elsewhere/none.txt'].map(
    async (name) => (await files.isOutside('', join(home, name), 'c')) && name,
  );
  expect((await Promise.all(outsideFiles)).filter(Boolean)).toEqual(['work/a.txt', 'elsewhere/a.txt']);
  expect(await files.isOutside('w', join(home, 'work/a.txt'))).toBe(false);
  expect(await read('w', ' ')).toEqual(['路径无效', `${event} failed INVALID_PATH`]);
  // With the guard switched off, the same file that was denied above can be read.
  expect(await openFiles({ isFileAccessGuardEnabled: false }).readPreview('', elsewhere)).toMatchObject({ ok: true });
});

test('an office preview that misses its deadline is audited once', async () => {
  await writeFile(join(home, 'project/a.xlsx'), 'x');
  // The conversation's folder stays unresolved until the test calls answer, which holds the
  // preview up past its deadline.
  let answer = (_folder: string) => {};
  const folder = new Promise<string>((resolve) => (answer = resolve));
  const files = openFiles({ resolveConversationProjectDir: () => folder });
  // Timers are faked only while the deadline is set and passed. Real ones must be back before the
  // awaits below, which depend on actual file access.
  vi.useFakeTimers();
  const preview = files.readPreview('', 'a.xlsx', 'c');
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  expect(await preview).toEqual({ ok: false, error: '预览请求超时' });
  // Lets the abandoned read continue. It must not add a second audit after the timeout has been
  // recorded.
  answer(join(home, 'project'));
  // This read starts later and takes more steps, so the abandoned one has ended before it.
  await files.readEditorFile('', 'a.xlsx', 'c');
  expect(audits).toEqual(['file.read-preview failed PREVIEW_TIMEOUT', 'file.read-editor success conversationId']);
});

test('a file can still be saved after its task has been deleted elsewhere, but not by the next user', async () => {
  let [folder, userRoot]: (string | undefined)[] = [join(home, 'project'), 'first'];
  const files = openFiles({ resolveConversationProjectDir: async () => folder, userRoot: () => userRoot });
  // This read happens while the folder can still be resolved. The save below relies on it, because
  // by then the lookup returns undefined.
  await files.readEditorFile('', 'a.txt', 'c');
  folder = undefined;
  const save = (text: string) => files.writeEditorFile('', join(home, 'project/a.txt'), { base64: btoa(text) }, 'c');
  expect(await save('mine')).toMatchObject({ ok: true });
  // A different user root stands for another user signing in. The earlier access must no longer
  // count, and the file keeps the first user's text.
  userRoot = 'second';
  expect(await save('theirs')).toMatchObject({ ok: false });
  expect(await readFile(join(home, 'project/a.txt'), 'utf8')).toBe('mine');
});

/**
 * Every store made here uses the test's home folder, so a later one finds what an earlier one has
 * stored. The abort at the end of the test stops stores that a test doesn't close.
 */
function userSaves(turns: TurnRegister): UserSaves {
  const leaving = new AbortController();
  onTestFinished(() => leaving.abort());
  const scope = { root: home, signal: leaving.signal };
  const resolveConversationProjectDir = async () => join(home, 'project');
  return new UserSaves(scope, { folders, log: console, turns, resolveConversationProjectDir });
}

test('what the user saves while a turn runs has a lasting backup if the turn replaces it, unless the window has kept it', async () => {
  const turns = new TurnRegister();
  const saves = userSaves(turns);
  const files = openFiles({ saves: () => saves });
  const folder = join(home, 'project');
  const save = (name: string, text: string, more = {}) =>
    files.writeEditorFile('', name, { base64: btoa(text), ...more }, 'c');
  await save('a.txt', 'before');
  const turn = turns.begin({ id: '1', starter: 'window' });
  const other = turns.begin({ id: '2', starter: 'phone' });
  await writeFile(join(folder, 'b.txt'), '');
  const own = vi.spyOn(turn, 'own');
  // Saves three files twice each while two turns run. The turn is told of each file once, hence
  // three calls rather than six.
  for (const text of ['draft', 'mine']) for (const name of ['a.txt', 'b.txt', 'c.txt']) await save(name, text);
  expect(own).toHaveBeenCalledTimes(3);
  // Plays the turn's part by writing to the files directly. c.txt is left alone and so gets no
  // backup.
  for (const name of ['a.txt', 'b.txt']) await writeFile(join(folder, name), 'from before');
  // Asks for a backup only, so b.txt itself keeps the turn's text while the user's text goes into
  // a backup file.
  await save('b.txt', 'mine', { onlyBackup: 'lasting' });
  for (const each of [turn, other]) each.end('done');
  // The backup holds the last save, "mine", not the earlier "draft". It is made after the turns
  // have ended, so the test has to wait for it.
  await vi.waitFor(async () => expect(await readFile(join(folder, 'a (1).txt.bak'), 'utf8')).toBe('mine'));
  expect(await readdir(folder)).toEqual(['a (1).txt.bak', 'a.txt', 'b (1).txt.bak', 'b.txt', 'c.txt']);
  await saves.close();
});

test('what the user saved before a turn has a backup if the turn replaces it, also after a restart', async () => {
  const folder = join(home, 'project');
  const saves = userSaves(new TurnRegister());
  const files = openFiles({ saves: () => saves });
  // The last file lies outside the conversation's folder, to show that files there are covered as
  // well.
  const sent = join(home, 'downloads/cloud-drive-attached/1');
  await mkdir(sent, { recursive: true });
  for (const name of ['a.txt', 'b.txt', 'c.txt', join(sent, 'd.txt')])
    await files.writeEditorFile('', name, { base64: btoa('mine') }, 'c');
  await saves.close();
  // Somebody has gone on with it in another program.
  await writeFile(join(folder, 'b.txt'), 'later');

  // A new register and a new store on the same folder stand for the restart. The store must know
  // the earlier saves from disk.
  const turns = new TurnRegister();
  userSaves(turns);
  const begin = async (id: string) => {
    const turn = turns.begin({ id, starter: 'phone', conversationId: 'c' });
    const own = vi.spyOn(turn, 'own');
    turn.accept();
    // Three of the four saved files are expected. b.txt no longer holds what the user saved, so it
    // isn't among them.
    await vi.waitFor(() => expect(own).toHaveBeenCalledTimes(3));
    return turn;
  };
  // Another turn in the folder may end first.
  const running = [await begin('1'), await begin('2')];
  for (const path of [join(folder, 'a.txt'), join(folder, 'b.txt'), join(sent, 'd.txt')]) await writeFile(path, 'new');
  for (const turn of running) turn.end('done');
  for (const backup of [join(folder, 'a.txt.bak'), join(sent, 'd.txt.bak')])
    await vi.waitFor(async () => expect(await readFile(backup, 'utf8')).toBe('mine'));
  // b.txt has no backup because it was changed before the turn, and c.txt has none because the
  // turn didn't replace it.
  expect(await readdir(folder)).toEqual(['a.txt', 'a.txt.bak', 'b.txt', 'c.txt']);
});

test('what a turn has replaced has a backup also if the user signs out or quits before its end', async () => {
  const path = join(home, 'project/a.txt');
  const turns = new TurnRegister();
  const saves = userSaves(turns);
  await openFiles({ saves: () => saves }).writeEditorFile('', path, { base64: btoa('mine') }, 'c');
  const turn = turns.begin({ id: '1', starter: 'phone', conversationId: 'c' });
  const own = vi.spyOn(turn, 'own');
  turn.accept();
  await vi.waitFor(() => expect(own).toHaveBeenCalled());
  await writeFile(path, 'new');
  // The turn hasn't ended, so closing the store has to make the backup. It must exist as soon as
  // close resolves, hence no waiting below.
  await saves.close();
  expect(await readFile(`${path}.bak`, 'utf8')).toBe('mine');
});

test('what a turn has replaced has a backup after the next start if the core was killed before its end', async () => {
  const [path, stored] = [join(home, 'project/a.txt'), join(home, 'user-saves-at-risk.json')];
  const turns = new TurnRegister();
  const saves = userSaves(turns);
  const save = (name: string, text: string) =>
    openFiles({ saves: () => saves }).writeEditorFile('', name, { base64: btoa(text) }, 'c');
  // Large enough to be kept out of the stored file, which the check below confirms.
  await save('large.txt', 'x'.repeat(4_000_000));
  await save(path, 'mine');
  turns.begin({ id: '1', starter: 'phone', conversationId: 'c' }).accept();
  // The save must be on disk before the file is replaced, since a killed process can't write it
  // afterwards.
  await vi.waitFor(async () => expect(await readFile(stored, 'utf8')).toContain(path));
  // Each turn would write it.
  expect(await readFile(stored, 'utf8')).not.toContain('large.txt');
  await writeFile(path, 'new');

  // The first store is neither closed nor told that the turn ended, as after a kill. The new one
  // has to find the stored save and make the backup.
  userSaves(new TurnRegister());
  // The entry disappears only once the backup is made, so the backup can be read right after this
  // wait.
  await vi.waitFor(async () => expect(await readFile(stored, 'utf8')).not.toContain(path));
  expect(await readFile(`${path}.bak`, 'utf8')).toBe('mine');
});

test('a backup that the next start cannot make, on a drive that is gone or full, is made later', async () => {
  const [folder, away, stored] = ['project', 'away', 'user-saves-at-risk.json'].map((name) => join(home, name));
  const paths = ['project/a.txt', 'work/a.txt', 'downloads/a.txt'].map((name) => join(home, name));
  const save = { base64: btoa('mine'), onlyBackup: 'usual', hostPath: home };
  // Writes the stored saves by hand. The files hold their folder names, not "mine", so all three
  // count as replaced.
  await writeFile(stored!, JSON.stringify(Object.fromEntries(paths.map((path) => [path, save]))));
  const [, inTheWay] = paths.map((path) => `${path}.bak`);
  // A folder that isn't empty occupies the place of the second backup, so that one can't be
  // written. Moving the project folder away makes the first impossible too.
  await mkdir(join(inTheWay!, 'full'), { recursive: true });
  await rename(folder!, away!);
  const start = async (left: string[]) => {
    const saves = userSaves(new TurnRegister());
    await vi.waitFor(async () => expect(Object.keys(JSON.parse(await readFile(stored!, 'utf8')))).toEqual(left));
    await saves.close();
  };
  // Only the backup in downloads succeeds. The other two entries must stay stored for the next
  // start.
  await start(paths.slice(0, 2));
  await rename(away!, folder!);
  await rm(inTheWay!, { recursive: true });
  await start([]);
  for (const path of paths) expect(await readFile(`${path}.bak`, 'utf8')).toBe('mine');
});

test('allows uploading a file the user picked, but not a symlink out of an allowed folder', async () => {
  // The blank root must not count as a folder that allows everything.
  const admissions = new UploadAdmissions(folders, async () => [join(home, 'work'), ' ']);
  const [inside, outside, link] = ['work/a.txt', 'elsewhere/a.txt', 'work/link.txt'].map((path) => join(home, path));
  await symlink(outside!, link!);
  const allowed = () => Promise.all([inside, outside, link].map((path) => admissions.isAllowed(path!)));
  // The link lies in an allowed folder but leads out of it, so its real path decides.
  expect(await allowed()).toEqual([true, false, false]);
  // The spaces around the path are trimmed, and the entries that are a number or empty are skipped
  // without an error.
  admissions.admitPaths([` ${outside} `, 7, '']);
  // Picking the target doesn't admit the link, because the picked path itself is what is
  // remembered.
  expect(await allowed()).toEqual([true, true, false]);
  admissions.clear();
  expect(await allowed()).toEqual([true, false, false]);
});

test('deletes pasted images on request, or after a week if nothing names them, and no other files', async () => {
  const pasted = new PastedImages(join(home, 'pasted'), folders);
  const [old, fresh] = [await pasted.save(Buffer.from('1')), await pasted.save(Buffer.from('2'))];
  expect(old.name).not.toBe(fresh.name);
  // One second more than a week, so that the files are clearly past the limit.
  const aWeekAgo = new Date(Date.now() - 7 * 24 * 3600 * 1000 - 1000);
  const draft = await pasted.save(Buffer.from('3'));
  const age = () => Promise.all([old, draft].map(({ path }) => utimes(path, aWeekAgo, aWeekAgo)));
  await age();
  // If it can't be found out which images are still named, nothing may be deleted.
  await pasted.sweepPastedAttachments(() => Promise.reject(new Error('unreadable')));
  const findNamed = vi.fn(async () => new Set([draft.name]));
  // After that failure the files aren't due again: the names aren't even looked up and all three
  // images remain. They have to be aged once more before a sweep deletes one.
  await pasted.sweepPastedAttachments(findNamed);
  expect([findNamed.mock.calls, await readdir(pasted.dir)]).toEqual([[], expect.objectContaining({ length: 3 })]);
  await age();
  // Removes only the old image: the draft is as old but still named, and the fresh one is too
  // young.
  await pasted.sweepPastedAttachments(findNamed);
  // A file with a pasted image's name in another folder must survive, so the name alone doesn't
  // permit deletion.
  const foreign = join(home, 'work', fresh.name);
  await writeFile(foreign, 'x');
  await pasted.deletePasted(foreign);
  expect([(await readdir(pasted.dir)).sort(), await readdir(join(home, 'work'))]).toEqual([
    [draft.name, fresh.name].sort(),
    ['a.txt', fresh.name],
  ]);
  await pasted.deletePasted(fresh.path);
  expect(await readdir(pasted.dir)).toEqual([draft.name]);
});
