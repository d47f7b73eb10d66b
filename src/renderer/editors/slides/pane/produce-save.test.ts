/*
 * Checks what `produceSave` writes, asks and reports when not all changes can be written directly.
 * `open` plays the part of the pane: it keeps the baselines of the opened file and of the last
 * save, and agrees to each dialog while recording its text. The tests then look at the package
 * parts that differ from the opened file and at the messages, whose order matters.
 */
import { zipSync } from 'fflate';
import { expect, test, vi } from 'vitest';
import type { EditorSlide } from '#shared/slides/model';
import { createSurgicalBaseline } from '#shared/slides/save/baseline';
import { changedParts, deckBytes, deckSlides } from '#shared/slides/testing/deck';
import { encodeBase64 } from '../../../previews/preview-bytes.ts';
import { SlideEditor, type SlideEditorMountOptions } from '../model/slide-editor.ts';
import { type SaveHost, produceSave } from './produce-save.ts';

const NOTES = 'ppt/notesSlides/n.xml';

function open(edit: (slide: EditorSlide) => void, bytes = deckBytes()) {
  const drawings = { origins: new Map() } as unknown as SlideEditorMountOptions['drawings'];
  const editor = new SlideEditor({ slides: deckSlides(), viewportRatio: 0.5625, drawings });
  const opened = createSurgicalBaseline(bytes, editor.state, editor.getSlideEditorTheme(), 0.5625);
  // Edits a new set of slides rather than the current ones, so an edit that is left out of a later
  // call counts as undone.
  function change(by: typeof edit): void {
    const slides = deckSlides();
    by(slides[0]!);
    editor.setSlides(slides);
  }
  change(edit);
  let saved = opened;
  const messages: string[] = [];
  // `push` returns the new length, which is above zero, so every question is answered with yes.
  const say = async (message: string) => messages.push(message) > 0;
  const save = async (applyInOffice?: SaveHost['applyInOffice']) => {
    const produced = await produceSave(editor, { opened, saved }, { alert: say, confirm: say, applyInOffice });
    // A save that yields nothing leaves the baseline as it was. The parts below are compared with
    // the opened file, not the last save, so they add up over several saves.
    saved = produced?.nextBaseline ?? saved;
    return produced && changedParts(opened.buffer, produced.bytes);
  };
  return { save, change, messages };
}

/**
 * Pairs a change that a direct save leaves out with one that it can write.
 */
function deleteAndAnnotate(slide: EditorSlide): void {
  slide.elements.pop();
  slide.remark = '讲慢一点';
}

test('after a deletion, notes are still saved, and the question names them', async () => {
  const { save, messages } = open(deleteAndAnnotate);
  expect((await save())?.[NOTES]).toContain('>讲慢一点<');
  expect(messages).toEqual([expect.stringMatching(/（第 1 页：元素已删除）[^]*只保存 1 处备注改动，/)]);
});

test('a later question names only what is new, and what was undone is as the file had it', async () => {
  const { save, change, messages } = open((slide) => {
    deleteAndAnnotate(slide);
    slide.elements[0]!.fill = '#f00';
  });
  await save();
  change(deleteAndAnnotate);
  // The red fill was saved and then undone. Against the opened file only the notes differ, yet the
  // question counts a fill change, as it compares with the last save.
  expect(Object.keys((await save())!)).toEqual([NOTES]);
  expect(messages[1]).toContain('只保存 1 处填充改动，');
  // The deletion is still unsaved, but nothing writable is new since the last save.
  expect(await save()).toBeUndefined();
  expect(messages[2]).toContain('没有可无损保存的文字修改');
});

test('the office application gets only what nothing else can write, and what it leaves out is named', async () => {
  // `$&` puts the matched text back, so the attribute lands inside the `a:xfrm` tag.
  const turnGroup = (xml: string) => xml.replace('<p:grpSpPr><a:xfrm', '$& rot="60000"');
  const deck = deckBytes({ 'ppt/slides/slide2.xml': turnGroup });
  const { save, messages } = open((slide) => {
    deleteAndAnnotate(slide);
    slide.elements[0]!.fill = '#f00';
    slide.elements[2]!.data = [[{ text: '甲' }, { text: '丙' }]];
    slide.elements[4]!.left = 50;
  }, deck);
  // Handed out one per call: first a readable deck, then an archive with no parts.
  const results = [deck, zipSync({})];
  const apply = vi.fn(async () => {
    const base64 = encodeBase64(new Uint8Array(results.shift()!).buffer);
    return { ok: true, base64, provider: 'wps' } as const;
  });
  expect((await save(apply))?.[NOTES]).toContain('>讲慢一点<');
  // Fill, text and notes are written directly, so only the move to 50 is left for the application.
  // Message 0 asks for consent; message 1 reports the outcome.
  expect(apply).toHaveBeenCalledWith([
    { slideIndex: 0, sourceId: '7', kind: 'geometry', left: 50, top: 0, width: 200, height: 200, rotate: 0 },
  ]);
  expect(messages[1]).toMatch(
    /（第 1 页：元素已删除），仍未保存[^]*这次保存了 1 处填充改动、1 处文字改动、1 处位置和大小改动、1 处备注改动。/,
  );
  // A result that can't be read isn't saved.
  expect(await save(apply)).toBeUndefined();
  expect(messages.at(-1)).toContain('原文件未修改');
});
