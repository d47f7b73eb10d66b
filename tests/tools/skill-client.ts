import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, vi } from 'vitest';
import { parseJson } from '#shared/lib/json';
import { computer, page } from '../support/journey.ts';
import { approve, headline, startTask } from '../support/person.ts';

export const DOCK_CLI = join(import.meta.dirname, '../../resources/skills/workspace-dock/scripts/dock-cli.mjs');

/** Returns the variables that a skill's process gets. It runs a task of its own, so call it before opening yours. */
export async function skillEnvironment(): Promise<Record<string, string>> {
  const file = join(computer.dir, 'skill-environment.json');
  const script = "require('fs').writeFileSync(process.argv[1], JSON.stringify(process.env))";
  await startTask(page, `运行 \`"${process.execPath}" -e "${script}" "${file}"\``);
  await approve(page);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  const env = JSON.parse(await readFile(file, 'utf8')) as Record<string, string>;
  expect(env.ZARN_SKILL_TOKEN).toBeTruthy();
  return env;
}

export const conversationOnScreen = () => decodeURIComponent(page.url().split('/').at(-1)!);

export interface DockReply {
  ok: boolean;
  tabs?: { tabId: string; pluginId: string; title: string; active: boolean }[];
  result?: Record<string, unknown>;
  error?: { code: string; message: string };
}

/** Runs the dock skill's client for the conversation on screen, unless `args` names another. */
export function dockCli(env: Record<string, string>, ...args: string[]): Promise<DockReply> {
  return new Promise((resolve, reject) => {
    execFile(process.execPath, [DOCK_CLI, '--conversation', conversationOnScreen(), ...args], { env }, (error, out) => {
      const reply = parseJson(out);
      if (reply) resolve(reply as DockReply);
      else reject(error ?? new Error(out));
    });
  });
}

/** Lets the agent write into a cell of an open workbook. */
export function setCell(env: Record<string, string>, tabId: string, sheet: string, a1: string, value: string) {
  return dockCli(env, 'editor', 'setCell', '--tab', tabId, '--sheet', sheet, '--a1', a1, '--value', value);
}

/** Waits until the core knows a tab with this title, and returns its id. */
export async function dockTabId(env: Record<string, string>, title: string): Promise<string> {
  const find = async () => (await dockCli(env, 'state')).tabs?.find((tab) => tab.title === title)?.tabId;
  return vi.waitUntil(find);
}
