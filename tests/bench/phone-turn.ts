import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { delay } from '#shared/lib/async';
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';
import { askFromPhone } from './reports.ts';
import { userFolder } from './sessions.ts';
import { openApplication } from './windows.ts';

const RUNS = 3;
const POLL_MS = 200;
/** The state files are written shortly after the end of the turn. */
const SETTLE_MS = 2_000;
/** 100 short turns in 10 topics on each working day of a year. */
const YEAR = { topics: 2_500, turnsPerTopic: 10 };

/** Measures how much the core writes for a short turn of the phone: to its files, the window and the cloud. */
export async function measurePhoneTurn(computer: TestComputer): Promise<Row[]> {
  const [figures, floors]: [number[], number[]] = [[], []];
  for (let run = 0; run < RUNS; run += 1) {
    await writePhoneFiles(computer, 0);
    floors.push(await writtenInTurn(computer));
    await writePhoneFiles(computer, YEAR.topics);
    figures.push(await writtenInTurn(computer));
  }
  await writePhoneFiles(computer, 0);
  const what = 'Written for a turn of the phone after a year of them';
  return [{ what, unit: 'MB', figures, floor: 'for the first turn', floors, aim: { figure: 2 } }];
}

/** Writes what the application knows of the phone's topics. */
async function writePhoneFiles(computer: TestComputer, topics: number): Promise<void> {
  const folder = await userFolder(computer);
  const ids = Array.from({ length: topics }, (_, index) => String(1_700_000_000_000 + index));
  const text = '汇总昨天的新文件和没有完成的待办，写成一页简报。'.repeat(30);
  const conversations = ids.map((id) => ({ id, title: '汇总昨天的新文件', createdAt: 1, updatedAt: 1 }));
  const messagesOf = (sessionId: string) =>
    Array.from({ length: 2 * YEAR.turnsPerTopic }, () => ({
      id: 'mobile-1-abcd',
      sessionId,
      role: 'user',
      text,
      createdAt: 1,
    }));
  const messages = Object.fromEntries(ids.map((id) => [id, messagesOf(id)]));
  const chat = { conversations, messages, pending: {} };
  await writeFile(join(folder, 'mobile-chat.json'), JSON.stringify(chat, null, 2));
  const bindings = Object.fromEntries(
    ids.map((id) => [id, { phoneConvId: id, localSessionId: `pelvo_${id}`, title: '汇总昨天的新文件', boundAt: 1 }]),
  );
  await writeFile(join(folder, 'phone-pelvo-sessions.json'), JSON.stringify({ bindings }));
}

async function writtenInTurn(computer: TestComputer): Promise<number> {
  const { page, close } = await openApplication(computer);
  const ask = async () => {
    const before = await written(computer.pid);
    await askFromPhone(computer, page, '你好');
    while (!(await page.evaluate<boolean>('window.hasEnded'))) await delay(POLL_MS);
    await delay(SETTLE_MS);
    return (await written(computer.pid)) - before;
  };
  // The start goes on until the end of the first one.
  await ask();
  const megabytes = await ask();
  await close();
  return megabytes;
}

async function written(pid: number): Promise<number> {
  const [, bytes] = /^wchar: (\d+)$/m.exec(await readFile(`/proc/${pid}/io`, 'utf8'))!;
  return Number(bytes) / 1e6;
}
