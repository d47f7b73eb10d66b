import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { SessionStore } from '../../dev/agent/sessions.ts';
import { markdownAnswer } from '../../dev/cloud/model-texts.ts';
import type { TestComputer } from '../support/application.ts';

export interface LongTalk {
  id: string;
  turns: number;
}

/** Question, answer and end. */
export const RECORDS_OF_TURN = 3;

/** The conversations that the agent of the signed-in user has. It reads them when it starts. */
export async function openSessions(computer: TestComputer): Promise<SessionStore> {
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  return new SessionStore(join(users, (await readdir(users))[0]!, 'rezuvevoviz'));
}

export const endOf = (turn: number) => `到此是第 ${turn} 轮。`;

export function writeTalk(store: SessionStore, { id, turns }: LongTalk): void {
  const { log } = store.create(id, { title: `${turns} 轮` });
  for (let turn = 1; turn <= turns; turn += 1) {
    const question = `第 ${turn} 个问题`;
    log.startTurn(`${id}-${turn}`, question);
    log.appendToTurn(`${id}-${turn}`, 'chat.delta', {
      content: `${markdownAnswer(question, undefined)}\n${endOf(turn)}`,
    });
    log.appendToTurn(`${id}-${turn}`, 'chat.final', {});
  }
}
