/*
 * Writes a store of 1,000 conversations with 20 turns each, opens the application on it and
 * compares the core's slowest reply during a cloud turn with its slowest reply when idle. Both
 * scripts end with the same pause, so the turn is the only difference between them. The file has
 * to exist before the application opens. The data folder's set-up uses writeCloudStore too, with
 * other sizes.
 */
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ChatMessage } from '#shared/chat/chat';
import { markdownAnswer } from '../../dev/cloud/model-texts.ts';
import { readStoreData, serializeStoreData } from '../../src/core/frameworks/cloud/store/store-data.ts';
import { CLOUD_STORE_FILE } from '../../src/core/frameworks/cloud/store/store-file.ts';
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';
import { userFolder } from './sessions.ts';
import { slowestReply } from './slowest-reply.ts';
import { AGENT_IS_READY, openApplication } from './windows.ts';

const RUNS = 5;
const CONVERSATIONS = 1_000;
const TURNS = 20;
/** The store is saved in the background, up to a second after the turn. */
const PAUSE = 'await new Promise((done) => setTimeout(done, 2000));';

/**
 * The listener is registered before the message is sent, so no event of the turn is missed. The id
 * is that of the first conversation from storeOf. The pause at the end keeps the background save
 * within the measured time.
 */
const TURN = `
  await new Promise((resolve, reject) => {
    zarn.chat.onStream((event) => {
      if (event.type === 'done') resolve();
      if (event.type === 'error') reject(new Error(event.error));
    });
    zarn.chat.send('cloud-bench-0', '做一份调研', { permissionProfile: 'default' }).catch(reject);
  });
  ${PAUSE}`;

/** Measures how long a cloud turn blocks the core when the store is large. */
export async function measureCloudStore(computer: TestComputer): Promise<Row[]> {
  const path = await writeCloudStore(computer, CONVERSATIONS, TURNS);
  const { page, close } = await openApplication(computer);
  // Without this wait, work that belongs to the start could count as a slow reply.
  await page.timeWhen(AGENT_IS_READY);
  const figures: number[] = [];
  const floors: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    floors.push(await page.evaluate<number>(slowestReply(PAUSE)));
    figures.push(await page.evaluate<number>(slowestReply(TURN)));
  }
  await close();
  // The application has closed by now, so it can't save the store again after the removal.
  await rm(path);
  const what = 'A turn among 1,000 cloud conversations: slowest reply of the core';
  return [{ what, unit: 'ms', figures, floor: 'when idle', floors, aim: { figure: 50 } }];
}

/** Replaces the store of the user's cloud conversations. Returns its path. */
export async function writeCloudStore(computer: TestComputer, conversations: number, turns: number): Promise<string> {
  const path = join(await userFolder(computer), CLOUD_STORE_FILE);
  await writeFile(path, serializeStoreData(storeOf(conversations, turns)));
  return path;
}

function storeOf(conversations: number, turns: number) {
  const data = readStoreData();
  for (let index = 0; index < conversations; index += 1) {
    const id = `cloud-bench-${index}`;
    const message = (turn: number, role: ChatMessage['role'], text: string): ChatMessage => {
      return { id: `${turn}:${role}`, conversationId: id, role, blocks: [{ type: 'text', text }], createdAt: turn };
    };
    // Each turn gives a pair, which flat() later joins into one list: 20 turns become 40 messages,
    // with a question before each answer. The turn's number also serves as the creation time,
    // which keeps that order.
    const messages = Array.from({ length: turns }, (_, turn) => [
      message(turn, 'user', `第 ${turn} 个问题`),
      message(turn, 'assistant', markdownAnswer(`第 ${turn} 个问题`, undefined)),
    ]);
    const externalKey = `desktop-${id}`;
    data.conversations.set(id, { id, externalKey, title: id, group: '云端', createdAt: 1, updatedAt: Date.now() });
    data.messages.set(id, messages.flat());
  }
  return data;
}
