import type { Locator, Page } from 'playwright-core';
import type { ZarnApi } from '#shared/bridge/contract';

declare const zarn: ZarnApi;

/** Fills in the login page and clicks the sign-in button. */
export async function askToSignIn(page: Page): Promise<void> {
  await page.getByText('现网').click();
  // Without "force", a click that misses it because the window still gets its size is repeated.
  await page.getByRole('checkbox').check();
  await page.getByRole('button', { name: '登录 Quendra 账号' }).click();
}

export async function signIn(page: Page, account: 'first' | 'other' = 'first'): Promise<void> {
  await authorize(page, account);
  await page.getByRole('button', { name: '新建任务' }).waitFor();
}

/** Completes both authorization pages: one for the user scopes and one for the skill scopes. */
export async function authorize(
  page: Page,
  account: 'first' | 'other' = 'first',
  begin = () => askToSignIn(page),
): Promise<void> {
  const context = page.context();
  const first = context.waitForEvent('page');
  await begin();
  const popup = await first;
  if (account === 'other') await popup.locator('#other-account').click();
  const second = context.waitForEvent('page');
  await popup.locator('#sign-in').click();
  await (await second).locator('#sign-in').click();
}

/** Types into the visible composer and sends the message. */
export async function ask(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox', { name: '任务描述' }).click();
  await page.keyboard.insertText(text);
  await page.keyboard.press('Enter');
}

export async function startTask(page: Page, text: string): Promise<void> {
  await page.getByRole('button', { name: '新建任务' }).click();
  await ask(page, text);
  await page.getByTestId('chat-page').waitFor();
}

export function headline(page: Page): Locator {
  return page.getByTestId('chat-headline').last();
}

const APPROVAL_TIMEOUT_MS = 10_000;

/** Waits for the approval card and chooses an option. */
export async function approve(page: Page, choice = '本次允许'): Promise<void> {
  const option = page
    .getByTestId('approval-card')
    .getByRole('button')
    .filter({ has: page.getByText(choice, { exact: true }) });
  // Observed in the page: polling could miss the busy state and then click the next approval, which reuses the button.
  const isAccepted = await option.evaluateHandle((button) => {
    let wasBusy = false;
    new MutationObserver(() => (wasBusy ||= button.ariaDisabled === 'true')).observe(button, { attributes: true });
    return () => wasBusy || !button.isConnected;
  });
  const deadline = Date.now() + APPROVAL_TIMEOUT_MS;
  do {
    if (Date.now() > deadline) throw new Error(`The approval card did not accept "${choice}"`);
    await option.click();
  } while (!(await isAccepted.evaluate((check) => check())));
  await isAccepted.dispose();
}

/** Connects the word counter, and picks it for the next question. */
export async function connectWordCount(page: Page): Promise<void> {
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await page.getByRole('link', { name: '技能' }).first().click();
  await page.getByRole('link', { name: '连接器', exact: true }).click();
  await button('字数统计').click();
  await button('统计这段话有多少字').click();
  await page.getByRole('dialog').getByText('已连接').waitFor();
  await button('统计这段话有多少字').click();
  await page.getByTestId('composer-connectors').getByText('字数统计').waitFor();
}

/** The folder of the open task. */
export function taskFolder(page: Page): Promise<string> {
  return page.evaluate(async () => {
    const id = location.href.split('/').at(-1)!;
    const reply = await zarn.workspaces.resolveConversationDirectory(decodeURIComponent(id));
    return reply.ok ? reply.hostPath! : Promise.reject(new Error(reply.error));
  });
}
