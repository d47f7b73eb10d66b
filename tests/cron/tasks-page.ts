import { MINUTE_MS } from '#shared/cron/cron-expression';
import { page } from '../support/journey.ts';

/**
 * A new task begins after two seconds at the earliest. A time in a minute that has ended on the way is refused, so one at
 * the end of a minute is put off to the next.
 */
export function soon() {
  const time = Date.now() + 2000;
  const left = MINUTE_MS - (time % MINUTE_MS);
  return { kind: 'once', runAt: left > 8000 ? time : time + left } as const;
}

export const button = (name: string) => page.getByRole('button', { name, exact: true });
export const card = (name: string) => page.getByTestId('task-card').filter({ has: button(name) });
export const editor = () => page.getByRole('dialog', { name: /(新建|编辑)定时任务/ });
export const history = () => page.getByRole('dialog', { name: '运行记录', exact: true });

export async function openTasksPage(scope: '我的电脑' | '云电脑' = '我的电脑'): Promise<void> {
  await page.getByRole('navigation', { name: '页面' }).getByRole('link', { name: '定时任务' }).click();
  await page.getByRole('tab', { name: scope }).click();
}

export async function startNewTask(name: string, prompt: string): Promise<void> {
  await button('新建').click();
  await page.getByRole('menuitem', { name: '手动创建' }).click();
  await editor().getByLabel('任务内容').fill(prompt);
  await editor().getByLabel('任务名称').fill(name);
}

export async function pick(field: string, option: string): Promise<void> {
  await editor().getByRole('combobox', { name: field }).click();
  await page.getByRole('option', { name: option, exact: true }).click();
  await page.getByRole('listbox').waitFor({ state: 'hidden' });
}

export async function save(): Promise<void> {
  await button('保存').click();
  await editor().waitFor({ state: 'detached' });
}

export async function chooseFromCard(name: string, item: string): Promise<void> {
  await card(name).getByRole('button', { name: '更多' }).click();
  await page.getByRole('menuitem', { name: item }).click();
}
