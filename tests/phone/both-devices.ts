import type { Page } from 'playwright-core';
import { vi } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { computer, page } from '../support/journey.ts';
import { headline } from '../support/person.ts';
import { askOnPhone } from '../support/phone.ts';

declare const zarn: ZarnApi;

export const WAIT = { timeout: 30_000 };
export const UID = ACCOUNTS[0].uid;

export const cloud = () => computer.development.cloud;
export const taskRow = (name: string) => page.getByRole('link', { name, exact: true });
/** The questions in the open task, without the times that follow them. */
export const questions = async () =>
  (await page.getByTestId('chat-user').allTextContents()).map((text) =>
    text.replace(/^你：|(?:今天|昨天) [\d:]+$/g, ''),
  );
export const desktopSays = (state: string) => headline(page).filter({ hasText: state }).waitFor();
export const phoneButton = (phone: Page, name: string) => phone.getByRole('button', { name, exact: true });
export const phoneAnswer = (phone: Page) => phone.getByRole('article', { name: '回答' }).last();
export const phoneSays = (phone: Page, text: string) => phoneAnswer(phone).filter({ hasText: text }).waitFor();

/** Waits until the gateway's channel has connected to the relay this many times on this computer. */
export async function waitForChannel(times = 1): Promise<void> {
  const count = async () => (await computer.log()).split('pelvo 渠道已连入本地中转').length - 1;
  await vi.waitUntil(async () => (await count()) >= times, WAIT);
}

/** Starts a topic on the phone and opens it on the desktop, where its first message is its title. */
export async function startOnPhone(phone: Page, text: string): Promise<void> {
  await phoneButton(phone, '新建电脑话题').click();
  await askOnPhone(phone, text);
  await taskRow(text).click();
  await page.getByTestId('chat-user').filter({ hasText: text }).waitFor();
}

/** Returns a function that counts the ends of each turn since this call. */
export async function watchTurnEnds(): Promise<() => Promise<number[]>> {
  const ends = await page.evaluateHandle(() => {
    const counts = new Map<string, number>();
    zarn.chat.onStream(({ type, runId }) => {
      if (runId && ['done', 'error', 'aborted'].includes(type)) counts.set(runId, (counts.get(runId) ?? 0) + 1);
    });
    return counts;
  });
  return () => ends.evaluate((counts) => [...counts.values()]);
}
