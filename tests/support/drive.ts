/*
 * Works the app's file page through its window and reaches behind it into the development cloud's
 * store. The store is looked up on each call, because `computer` is set only when the journey's
 * hook runs. It belongs to the first account, also after a switch to the other one.
 */
import { writeFile } from 'node:fs/promises';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { computer, page } from './journey.ts';
import { signIn } from './person.ts';

export const storedDrive = () => computer.development.cloud.drives.of(ACCOUNTS[0].uid);
export const button = (name: string) => page.getByRole('button', { name, exact: true });
export const shown = (text: string | RegExp) => page.getByText(text).first().waitFor();

export async function openMyFiles(): Promise<void> {
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByTestId('home-page').waitFor();
  await page.getByText('我的文件', { exact: true }).click();
  await page.getByTestId('files-page').waitFor();
}

export async function chooseForRow(name: string, action: string): Promise<void> {
  await button(`更多操作 ${name}`).click();
  await page.getByRole('menuitem', { name: action }).click();
}

export async function switchUser(account: 'first' | 'other'): Promise<void> {
  await page.getByRole('button', { name: /^账号：/ }).click();
  await page.getByRole('menuitem', { name: '退出登录' }).click();
  await button('确认退出').click();
  await signIn(page, account);
}

/** What a colleague or the user's other computer does. */
export async function saveElsewhere(path: string, content: string | Uint8Array): Promise<void> {
  // The path must already exist in the drive, or the destructuring throws. The new content is
  // written beside the stored file first, under the same name plus `.new`.
  const { id, parent, fileName } = storedDrive().find(path)!;
  const source = `${storedDrive().contentFile(id)}.new`;
  await writeFile(source, content);
  storedDrive().adopt(source, parent, fileName, true);
}
