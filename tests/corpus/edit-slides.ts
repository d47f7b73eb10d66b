/*
 * Puts a marker text into a presentation through the slide editor and checks what reaches the
 * saved file. The marker goes on the first slide that offers text, and afterwards the part of that
 * slide must be the only one that differs from the original. The file is then opened again to find
 * the marker. A series of other changes follows, each saved on its own in the same open document,
 * so that later ones build on what earlier ones left. A last opening shows that the result still
 * loads.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { unzipSync } from 'fflate';
import type { Page } from 'playwright-core';
import { EditableArchive } from '#shared/files/editable-archive';
import { listSlideEntries, relatedPart } from '#shared/slides/patch/package';
import { PNG } from '../editors/slide-deck.ts';
import { slideEditor } from '../editors/slide-editor.ts';
import type { EditDocument } from './edit-document.ts';

/**
 * The characters <, & and > have to be escaped in XML, so finding the marker after reopening also
 * proves that it was written and read back correctly.
 */
const MARKER = '已修改 <&>';

/** What a save may refuse, for a member of a turned group. */
const MAY_BE_REFUSED = ['geometry'];

function slidesOf(file: Uint8Array) {
  // Cuts line feeds (10) and carriage returns (13) off the end, which would otherwise follow the
  // ZIP archive. For bytes that end in 0, 13, 10 the last other byte is the 0, and the slice ends
  // right after it.
  const archive = new EditableArchive(file.subarray(0, file.findLastIndex((byte) => byte !== 10 && byte !== 13) + 1));
  return listSlideEntries(archive).map(({ path }, index) => ({
    number: index + 1,
    path,
    xml: archive.read(path)!,
    hasNotes: Boolean(relatedPart(archive, path, 'notesSlide')),
  }));
}

/**
 * A locator is evaluated anew at each use, so the result follows whichever slide is shown at that
 * moment. Elements with nothing but white space are left out.
 */
const textElements = (page: Page) => {
  const { ofType } = slideEditor(page);
  return ofType('text').or(ofType('shape')).filter({ hasText: /\S/ });
};

export const editSlides: EditDocument = async ({ page, files }, name, original) => {
  const editor = slideEditor(page);
  // Waits for the stage or an alert, whichever comes first, so that a refused file fails at once
  // with the editor's own message and not with a timeout.
  async function open(): Promise<void> {
    await files.open(name);
    const refusal = editor.pane.getByRole('alert');
    await editor.stage.or(refusal).waitFor();
    if (await refusal.isVisible()) throw new Error(await refusal.innerText());
  }

  await open();
  for (const { number, path } of slidesOf(original)) {
    await editor.thumbnail(number).click();
    if ((await textElements(page).count()) === 0) continue;
    await editor.append(textElements(page).last(), MARKER);
    await editor.save();
    const changed = changedParts(original, await readFile(join(files.folder, name)));
    // No change joins to an empty string and two parts to "a,b", so this passes only if the list
    // holds just the path of the edited slide.
    if (changed.join() !== path) throw new Error(`changed parts: ${changed.join(', ')}`);
    await open();
    await editor.thumbnail(number).click();
    await editor.element(MARKER).waitFor({ state: 'attached' });
    break;
  }
  // A presentation without text still takes these.
  console.log(`  ${await makeOtherChanges(page, original)}`);
  await open();
  return true;
};

/**
 * Compares the unpacked bytes, so a different compression is no change. The names of both archives
 * are merged first, which makes added and lost parts count too.
 */
function changedParts(original: Uint8Array, saved: Uint8Array): string[] {
  const [before, after] = [unzipSync(original), unzipSync(saved)];
  return Object.keys({ ...before, ...after }).filter(
    (part) => !before[part] || !after[part] || Buffer.compare(before[part], after[part]) !== 0,
  );
}

/** Makes and saves each other kind of change that the file has a place for, and names them. */
async function makeOtherChanges(page: Page, original: Uint8Array): Promise<string> {
  const editor = slideEditor(page);
  const slides = slidesOf(original);
  const done: string[] = [];
  const set = (label: string, value: string) => editor.field(label).fill(value);

  /** Makes the change on the first slide that matches, to its last element of a kind. */
  async function change(name: string, wanted: RegExp | number | undefined, type: string, edit: () => Promise<unknown>) {
    // A pattern picks the first slide whose XML matches, and a number names the slide itself.
    // Slides count from 1, so the check below skips the change only when there is no such slide.
    const number = wanted instanceof RegExp ? slides.find(({ xml }) => wanted.test(xml))?.number : wanted;
    if (!number) return;
    await editor.thumbnail(number).click();
    await editor.clearSelection();
    if (type) {
      const element = (type === 'text' ? textElements(page) : editor.ofType(type)).last();
      if ((await element.count()) === 0) return;
      await element.dispatchEvent('dblclick');
    }
    // An earlier change may have left the panel on another tab, as "geometry" does with 位置, so
    // each change starts from the first one.
    await editor.panel.getByRole('tab').first().click();
    if ((await edit()) === 'impossible') return;
    // Without this wait, the 已保存 of the save before could be taken for the result of this one.
    await editor.state.getByText('未保存').waitFor();
    await editor.button('保存').click();
    await editor.state.getByText('已保存').or(editor.dialog).waitFor();
    if (!(await editor.dialog.isVisible())) return void done.push(name);

    const message = await editor.dialog.innerText();
    if (!MAY_BE_REFUSED.includes(name)) throw new Error(`${name}: ${message.replace(/\s+/g, ' ')}`);
    done.push(`(${name} refused)`);
    await page.keyboard.press('Escape');
    // The refused edit is still in the document. It is undone and the rest saved, or the next
    // change would be refused along with it.
    await editor.button('撤销').click();
    await editor.save();
  }

  // The lookahead stops at the first closing tag, so the text must lie inside the same shape:
  // "<p:sp></p:sp><a:t>" does not match.
  const TEXT = /<p:sp>(?:(?!<\/p:sp>)[^])*<a:t>/;
  await change('style', TEXT, 'text', async () => {
    await set('文字颜色', '#a10203');
    await editor.field('字体').selectOption('微软雅黑');
    await set('填充', '#f1f2c3');
  });
  await change('geometry', TEXT, 'text', async () => {
    await editor.showTab('位置');
    await set('旋转', '7');
  });
  await change('line', /<p:cxnSp>/, 'line', () => set('线条颜色', '#0102f3'));
  await change('table', /<a:tbl>/, 'table', async () => {
    // This returns before anything is edited, so there is nothing to save or undo.
    if (await editor.panel.getByText('含合并单元格').isVisible()) return 'impossible';
    await set('填充', '#c1f2c3');
    await set('文字颜色', '#a10203');
    await set('字号', '13');
    for (const name of ['斜体', '居中']) await editor.button(name).click();
    return undefined;
  });
  await change('picture', /<p:pic>/, 'image', async () => {
    await editor.field('形状').selectOption('hexagon');
    for (const label of ['不透明度', '亮度']) await set(label, '81');
    for (const label of ['裁剪左侧', '模糊']) await set(label, '1');
    for (const label of ['边框', '阴影']) await editor.field(label).check();
  });
  // Only a slide that already has a notes part is used, and without one the change is skipped.
  await change('notes', slides.find(({ hasNotes }) => hasNotes)?.number, '', () => editor.notes.fill('新备注\n第二行'));
  await change('transition+background', 1, '', async () => {
    await editor.field('切换效果').selectOption('slideY');
    await editor.field('背景类型').selectOption('gradient');
    await set('结束颜色', '#d1e2f3');
  });
  const picture = { name: 'a.png', mimeType: 'image/png', buffer: PNG };
  await change('additions', 1, '', async () => {
    await editor.button('插入文本框').click();
    await page.keyboard.insertText('新文本框');
    await editor.pane.locator('input[type="file"]').first().setInputFiles(picture);
    await editor.field('阴影').check();
  });
  await change('animation', 1, 'text', async () => {
    await editor.showTab('动画');
    return (await editor.button('添加动画').isVisible()) ? editor.button('添加动画').click() : 'impossible';
  });
  // With a single slide there is no slides[1], and the change is skipped. It must stay the last
  // one, because the numbers in "slides" come from the original and no longer fit once a slide has
  // moved.
  await change('order+picture background', slides[1]?.number, '', async () => {
    await editor.panel.locator('input[type="file"]').setInputFiles(picture);
    await editor.field('图片填充').selectOption('repeat');
    await editor.thumbnail(2).press('Alt+ArrowUp');
  });
  return done.join(', ');
}
