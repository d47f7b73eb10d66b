/*
 * Tests how an editor's document keeps unsaved changes, its loaded buffer and the file in step,
 * using a fake disk in memory. Each test starts from `open`, then alters the disk object to play
 * another program or the agent, and calls `refresh` where the document should notice. The fake's
 * `mtimeMs` acts as the file's version, and a write that expects another version is refused as a
 * conflict. The assertions read both the document's state and what reached the disk.
 */
import { expect, test } from 'vitest';
import { createEditorDocument, SaveRefusal } from './editor-document.ts';

const bytes = (text: string) => new TextEncoder().encode(text);

/**
 * Returns a document that has loaded 'old' at version 1 and is already dirty. Tests that need a
 * clean document therefore save first.
 */
async function open() {
  const disk = {
    text: 'old',
    mtimeMs: 1,
    isMissing: false,
    hasFolder: true,
    readOnly: '',
    isAgentWorking: false,
    backup: '',
    kept: [] as string[],
  };
  const document = createEditorDocument({
    // Looks only at `isMissing`, so a test that removes the folder has to set both flags. `btoa`
    // takes only characters up to U+00FF, which keeps the test texts to plain letters.
    read: async () =>
      disk.isMissing
        ? { ok: false, error: '', isGone: true }
        : { ok: true, content: btoa(disk.text), mtimeMs: disk.mtimeMs, readOnly: disk.readOnly },
    // The inner function reads the flag when it is called, so a test can start the agent's work
    // after the document was created.
    watchTurns: () => () => disk.isAgentWorking,
    // Backup requests are answered first and change neither `text` nor `mtimeMs`, so they can't
    // cause a conflict. A real write then needs the folder and, if a version is expected, a file
    // with exactly that version.
    async write({ base64, expectedMtimeMs, onlyBackup }) {
      if (onlyBackup) {
        if (!disk.hasFolder) return { ok: false, error: '' };
        // Lasting copies add up, while an ordinary backup replaces the one before. Tests can thus
        // tell which kind was asked for, and how often.
        if (onlyBackup === 'lasting') disk.kept.push(atob(base64));
        else disk.backup = atob(base64);
        return { ok: true, mtimeMs: disk.mtimeMs, backupPath: '/work/a (1).docx.bak' };
      }
      if (!disk.hasFolder) return { ok: false, error: '文件夹已被移动' };
      // Expecting 1 when the disk has 5 is a conflict, as is expecting any version of a missing
      // file. Without an expected version the write goes through in both cases.
      if (expectedMtimeMs !== undefined && (disk.isMissing || expectedMtimeMs !== disk.mtimeMs))
        return { ok: false, conflict: true, isGone: disk.isMissing, error: '冲突' };
      disk.text = atob(base64);
      // Returns the version after the increment, for example 2 after the first write. The next
      // save has to expect that one.
      return { ok: true, mtimeMs: ++disk.mtimeMs };
    },
  });
  await document.refresh();
  document.markDirty();
  return { disk, document };
}

test('saves in a row do not conflict, and their own write is not loaded again', async () => {
  const { disk, document } = await open();
  const first = document.save(() => {
    // Runs after the producer has returned, so the change is newer than the bytes 'a'. The second
    // save therefore still has something to write.
    queueMicrotask(document.markDirty);
    return bytes('a');
  });
  // Nothing is awaited in between, so the three steps overlap. `loadCount` stays at 1 because the
  // refresh must recognise the document's own write.
  const steps = [first, document.refresh(), document.save(() => bytes('b'))];
  expect(await Promise.all(steps)).toEqual([true, undefined, true]);
  expect(disk.text).toBe('b');
  expect(document.getState()).toMatchObject({ dirty: false, loadCount: 1, bufferSource: 'save' });
});

test('saving twice writes once, to spare the backup, unless the file is gone', async () => {
  const { disk, document } = await open();
  const saves = ['a', 'b'].map((text) => document.save(() => bytes(text), { backup: true }));
  expect(await Promise.all(saves)).toEqual([true, true]);
  // No change came between the two saves, so 'b' is never written, although its save also reports
  // success.
  expect(disk.text).toBe('a');

  disk.isMissing = true;
  expect(await document.save(() => bytes('c'))).toBe(false);
  expect(document.getState()).toMatchObject({ conflict: true, isGone: true });
  // The fake still counts the file as missing, so this write can pass only without an expected
  // version. The same save has just failed outside `overwriteWith`.
  await document.overwriteWith(() => document.save(() => bytes('c')));
  expect(disk.text).toBe('c');
});

test.each(['file', 'folder'])('a document outlives its %s, and says that it is gone until it returns', async (lost) => {
  const { disk, document } = await open();
  for (const isMissing of [true, false]) {
    disk.isMissing = isMissing;
    // A lost folder takes its file with it, while a lost file leaves the folder. The save below
    // then fails with an error text in the first case and as a conflict in the second. Both must
    // be cleared once the file is back.
    disk.hasFolder = lost === 'file' || !isMissing;
    await document.refresh();
    expect(document.getState()).toMatchObject({ status: 'ready', isGone: isMissing });
    if (isMissing) await document.save(() => bytes('new'));
  }
  expect(document.getState()).toMatchObject({ dirty: true, conflict: false, error: undefined });

  disk.isMissing = true;
  await document.save(() => bytes('new'));
  // Here the file returns with version 5 instead of 1, so it isn't the one that was loaded, and
  // the unsaved changes conflict with it.
  Object.assign(disk, { isMissing: false, mtimeMs: 5 });
  await document.refresh();
  expect(document.getState()).toMatchObject({ isGone: false, conflict: true, error: undefined });

  await document.save(() => bytes('new'));
  disk.isMissing = true;
  await document.refresh();
  expect(document.getState()).toMatchObject({ isGone: true, conflict: false, error: undefined });
});

test('a file that becomes read-only keeps its unsaved changes, and is not edited without any', async () => {
  const { disk, document } = await open();
  disk.readOnly = '文件是只读的';
  await document.refresh();
  expect(document.getState()).toMatchObject({ status: 'ready', isReadOnly: false, dirty: true });
  // Reloading gives up the changes, so nothing keeps the document editable any longer and the
  // read-only state takes effect.
  await document.reload();
  expect(document.getState()).toMatchObject({ isReadOnly: true, error: '文件是只读的', loadedBuffer: undefined });
  expect(await document.save(() => bytes('a'))).toBe(false);
  disk.readOnly = '';
  await document.refresh();
  expect(document.getState()).toMatchObject({ status: 'ready', isReadOnly: false, error: undefined });
});

test('a change during a save leaves the document dirty', async () => {
  const { document } = await open();
  await document.save(async () => {
    // The change arrives while the producer is still running, so the finished save must not clear
    // it.
    document.markDirty();
    return bytes('a');
  });
  expect(document.getState().dirty).toBe(true);
});

test('text that is being typed is unsaved until it is cancelled, also when a save ends meanwhile', async () => {
  const { document } = await open();
  document.setTyping(true);
  await document.save(() => bytes('a'));
  expect(document.getState().dirty).toBe(true);
  // The save has covered the marked change, so only the typing kept the document dirty. In the
  // second round `markDirty` is called during the typing, and that change outlasts it.
  document.setTyping(false);
  expect(document.getState().dirty).toBe(false);
  document.setTyping(true);
  document.markDirty();
  document.setTyping(false);
  expect(document.getState().dirty).toBe(true);
});

test('a change on disk during typing is shown if the text is cancelled', async () => {
  const { disk, document } = await open();
  // Makes the document clean, so that only the typing holds back the load of the new text.
  await document.save(() => bytes('a'));
  document.setTyping(true);
  Object.assign(disk, { text: 'theirs', mtimeMs: 5 });
  await document.refresh();
  expect(document.getState().loadCount).toBe(1);
  document.setTyping(false);
  // Ending the typing starts the load without returning a promise to await, hence the polling.
  await expect.poll(() => document.getState()).toMatchObject({ loadCount: 2, dirty: false });
});

test('a change on disk is reported at once, and neither replaces unsaved changes nor is overwritten unasked', async () => {
  const { disk, document } = await open();
  Object.assign(disk, { text: 'theirs', mtimeMs: 5 });
  await document.refresh();
  expect(document.getState()).toMatchObject({ conflict: true, error: undefined, loadCount: 1 });
  // An overwrite that the pane cancels must not apply to the next save.
  await document.overwriteWith(async () => false);
  expect(await document.save(() => bytes('mine'))).toBe(false);
  expect(document.getState()).toMatchObject({ conflict: true, dirty: true, loadCount: 1 });
  expect(disk.text).toBe('theirs');
});

test('what the user has saved while the agent worked is kept when the agent replaces it, or else stays', async () => {
  const { disk, document } = await open();
  // Plays a write by someone else: a new version, which the document then notices.
  const theirs = (text: string) => {
    Object.assign(disk, { text, mtimeMs: disk.mtimeMs + 1 });
    return document.refresh();
  };
  await document.save(() => bytes('before'));
  await theirs('asked for');
  await theirs('asked for later');
  // Only the user's own text is backed up. The second replacement must not put 'asked for' in the
  // place of 'before'.
  expect(disk).toMatchObject({ backup: 'before', kept: [] });
  expect(document.getState().keptCopy).toBeUndefined();

  disk.isAgentWorking = true;
  document.markDirty();
  await document.save(() => bytes('mine'));
  // The first text equals what was saved, so nothing is lost and no copy is made. The second
  // replaces it and causes the one lasting copy; the third replaces only foreign text.
  for (const text of ['mine', 'from before', 'later']) await theirs(text);
  expect(disk.kept).toEqual(['mine']);
  expect(document.getState()).toMatchObject({ keptCopy: 'a (1).docx.bak', dirty: false });

  document.markDirty();
  await document.save(() => bytes('mine again'));
  // Without the folder no copy can be made, so the document must keep the user's text and report a
  // conflict instead of loading the other one.
  disk.hasFolder = false;
  await theirs('from before');
  expect(document.getState()).toMatchObject({ conflict: true, dirty: true, bufferSource: 'save' });
});

// A producer that returns nothing ends the save without an error. The message of a `SaveRefusal`
// is shown as it is, while any other error is replaced by a general text.
test.each([
  [() => undefined, undefined],
  [() => Promise.reject(new SaveRefusal('不支持')), '不支持'],
  [() => Promise.reject(new Error('raw')), '保存失败，文件未被改动'],
])('a producer without bytes leaves the file and the changes (%#)', async (producer, error) => {
  const { disk, document } = await open();
  expect(await document.save(producer)).toBe(false);
  expect(document.getState()).toMatchObject({ dirty: true, saving: false, error });
  expect(disk.text).toBe('old');
});
