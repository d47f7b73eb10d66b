import { SESSION_RUN_OUTCOME_KEY } from '../chat-model/turn-outcomes.ts';
import { CONVERSATION_BINDINGS_KEY } from './conversation-bindings.ts';
import { MODEL_KEY } from './models.ts';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';
import { ROUND_COST_STORAGE_KEY } from './round-costs.ts';
import { UNSENT_TEXTS_KEY } from './unsent-texts.ts';
import { WORKSPACE_CHOICE_KEY } from './workspace-choice.ts';

const LAST_UID_KEY = 'zarn.last-uid';

/** What the page keeps for the signed-in user and no other may see. */
const USER_KEYS = [
  CONVERSATION_BINDINGS_KEY,
  WORKSPACE_CHOICE_KEY,
  MODEL_KEY,
  ROUND_COST_STORAGE_KEY,
  SESSION_RUN_OUTCOME_KEY,
  UNSENT_TEXTS_KEY,
];

/**
 * Hands the page's storage to the user who has signed in. What it holds for another is put aside until he comes back:
 * his tasks would run in other folders without it. Answers whether the user is another one.
 */
export function reconcileUserLocalState(storage: PageStorage, uid: string): boolean {
  const user = uid.trim();
  const last = readStored(storage, LAST_UID_KEY);
  if (!user || last === user) return false;
  for (const key of USER_KEYS) {
    move(storage, key, `${key}@${last}`);
    move(storage, `${key}@${user}`, key);
  }
  writeStored(storage, LAST_UID_KEY, user);
  return true;
}

/** For a user who had his data deleted. */
export function clearUserLocalState(storage: PageStorage): void {
  for (const key of USER_KEYS) storage.removeItem(key);
}

function move(storage: PageStorage, from: string, to: string): void {
  const text = storage.getItem(from);
  if (text === null) return;
  storage.removeItem(from);
  storage.setItem(to, text);
}
