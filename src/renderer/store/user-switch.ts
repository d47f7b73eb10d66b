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

/** Clears what the page has stored when it belongs to another user; answers whether it did. */
export function reconcileUserLocalState(storage: PageStorage, uid: string): boolean {
  const user = uid.trim();
  if (!user || readStored(storage, LAST_UID_KEY) === user) return false;
  for (const key of USER_KEYS) storage.removeItem(key);
  writeStored(storage, LAST_UID_KEY, user);
  return true;
}
