import { zarn } from '../bridge/zarn.ts';
import { createTurnOutcomeLedger } from '../chat-model/turn-outcomes.ts';
import { createAppStore } from './app-store.ts';
import { createAuthStore } from './auth-store.ts';
import { clearUserLocalState, reconcileUserLocalState } from './user-switch.ts';

const storage = localStorage;

export const turnOutcomes = createTurnOutcomeLedger(storage);

export const useAppStore = createAppStore({ zarn, storage, turnOutcomes });

export const useAuthStore = createAuthStore({
  zarn,
  onUserChange(uid) {
    if (uid) reconcileUserLocalState(storage, uid);
    const { resetForUserSwitch, init } = useAppStore.getState();
    resetForUserSwitch();
    if (uid) void init();
    // What a former user left unsaved is none of the next one's business.
    else sessionStorage.clear();
  },
  onDataDeleted: () => clearUserLocalState(storage),
});
