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

/** The folder of the signed-in user's data. */
export async function userFolder(computer: TestComputer): Promise<string> {
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  return join(users, (await readdir(users))[0]!);
}

/** The folder of the agent and its gateway in the user's data. */
export const agentFolder = async (computer: TestComputer) => join(await userFolder(computer), 'rezuvevoviz');

/** Opens the signed-in user's session store. The agent loads it at startup. */
export const openSessions = async (computer: TestComputer) => new SessionStore(await agentFolder(computer));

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
