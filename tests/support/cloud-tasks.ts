import type { Page } from 'playwright-core';
import { ask } from './person.ts';

type Environment = '本地' | '云端';

/** Waits for the end of a switch, which begins a moment after the choice and closes the menu. */
export async function environmentIs(page: Page, environment: Environment): Promise<void> {
  await page.waitForFunction((chosen) => localStorage.getItem('zarn.environment')?.includes(chosen), environment);
}

export async function chooseEnvironment(page: Page, environment: Environment): Promise<void> {
  await page.getByTestId('composer-environment').click();
  await page.getByRole('menuitem', { name: environment }).click();
  await environmentIs(page, environment);
}

/** Returns the id of the new conversation. */
export async function startCloudTask(page: Page, text: string): Promise<string> {
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByRole('button', { name: '运行环境：本地', disabled: false }).waitFor();
  await chooseEnvironment(page, '云端');
  await ask(page, text);
  await page.getByTestId('chat-page').waitFor();
  return page.url().split('/').at(-1)!;
}
