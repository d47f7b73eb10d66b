/*
 * Plays the user's phone: a separate browser with a phone-sized viewport opens the page that the
 * development cloud serves for it, and messages are sent from there.
 */
import { type Page, chromium } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { createPlatform } from '#shell';
import { findBrowser } from '../../src/shell/browser/find-browser.ts';
import { computer } from './journey.ts';

/** Opens the phone page in a browser of its own, which closes when the calling test ends. */
export async function openPhone(): Promise<Page> {
  const executablePath = findBrowser(createPlatform({ dataDir: computer.dir }), process.env);
  const browser = await chromium.launch({ executablePath });
  // Registered before the page is opened, so the browser also closes if loading fails. It needs a
  // running test, so `openPhone` can't be called from a `beforeAll` hook.
  onTestFinished(() => browser.close());
  const phone = await browser.newPage({ viewport: { width: 390, height: 780 } });
  phone.setDefaultTimeout(20_000);
  await phone.goto(computer.development.cloud.phonePage);
  return phone;
}

export async function askOnPhone(phone: Page, text: string): Promise<void> {
  await phone.getByRole('textbox', { name: '输入消息' }).fill(text);
  await phone.getByRole('button', { name: '发送' }).click();
}
