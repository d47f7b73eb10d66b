import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { SessionStore } from '../../dev/agent/sessions.ts';
import { markdownAnswer } from '../../dev/cloud/model-texts.ts';
import type { TestComputer } from '../support/application.ts';

export interface ConversationSpec {
  id: string;
  turns: number;
}

/** The question, the answer and the final record. */
export const RECORDS_PER_TURN = 3;

/** Opens the signed-in user's session store. The agent loads it at startup. */
export async function openSessions(computer: TestComputer): Promise<SessionStore> {
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  return new SessionStore(join(users, (await readdir(users))[0]!, 'rezuvevoviz'));
}

export const endOf = (turn: number) => `到此是第 ${turn} 轮。`;

export function writeConversation(store: SessionStore, { id, turns }: ConversationSpec): void {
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
