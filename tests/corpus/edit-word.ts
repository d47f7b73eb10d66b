/*
 * Types a marker into a Word document, saves it, opens it again and compares the text of the
 * package's parts before and after. Once the marker is taken out, each part of the original must
 * still give the same text, while parts that the save adds are not looked at. A document whose
 * main part has no text is left alone, and the result is false.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import { wordPane } from '../editors/word-files.ts';
import type { EditDocument } from './edit-document.ts';

/**
 * Must not occur in the original, because the comparison removes it from the saved text only.
 */
const NEW_TEXT = '甴曱';
const MAX_TRIES = 3;
/** Typing that has no effect within this time was refused, as in a locked content control. */
const TYPING_TIMEOUT_MS = 5000;

export const editWord: EditDocument = async ({ page, files }, name, original) => {
  const pane = wordPane(page);
  const pages = pane.locator('.docx-pages[contenteditable="true"]');
  await files.open(name);
  await pages.or(pane.getByRole('alert').getByText('无法打开')).waitFor();
  if ((await pages.count()) === 0) throw new Error('the editor refused the file');
  const before = textsOf(original);
  if (!before['word/document.xml']?.trim()) return false;

  const runs = pages.locator('.docx-page-content .layout-run-text[data-paragraph-id]').filter({ hasText: /\S/ });
  const isDirty = () =>
    pane
      .getByText('未保存')
      .waitFor({ timeout: TYPING_TIMEOUT_MS })
      .then(() => true)
      .catch(() => false);
  const tries = Math.min(await runs.count(), MAX_TRIES);
  // With two runs of text, indexes 0 and 1 click on a run, 2 goes to the end of the document and 3
  // gives up.
  for (let index = 0; ; index += 1) {
    if (index > tries) throw new Error('no text could be changed');
    if (index === tries) {
      // Even a document of nothing but locked controls or text boxes ends with a paragraph of its own.
      await pages.press('Control+End');
    } else {
      await runs.nth(index).scrollIntoViewIfNeeded();
      const { x, y, width, height } = (await runs.nth(index).boundingBox())!;
      await page.mouse.click(x + width / 2, y + height / 2);
    }
    await page.keyboard.insertText(NEW_TEXT);
    if (await isDirty()) break;
  }
  await pane.getByRole('button', { name: '保存', exact: true }).click();
  await pane.getByText('已保存').waitFor();

  await files.open(name);
  await pages.filter({ hasText: NEW_TEXT }).waitFor();
  const after = textsOf(await readFile(join(files.folder, name)));
  // A lost part gives undefined here, which differs from any text, so it is reported as well.
  const damaged = Object.keys(before).filter((part) => after[part]?.replaceAll(NEW_TEXT, '') !== before[part]);
  if (damaged.length > 0) throw new Error(`parts lost or their text changed: ${damaged.join(', ')}`);
  return true;
};

/** The text of every part, which is empty for those that hold none. */
function textsOf(file: Uint8Array): Record<string, string> {
  // Entities and the bare characters ", ' and > all become "?", so "a > b" and "a &gt; b" count as
  // the same text. The lookbehind passes over self-closing elements, which have no text of their
  // own.
  const textOf = (xml: string) =>
    Array.from(xml.matchAll(/<w:t(?:\s[^>]*)?(?<!\/)>([^<]*)/g), ([, text]) => text!.replace(/&#?\w+;|["'>]/g, '?'));
  const parts = Object.entries(unzipSync(file)).filter(([part]) => !part.endsWith('/'));
  return Object.fromEntries(parts.map(([part, bytes]) => [part, textOf(strFromU8(bytes)).join('')]));
}
