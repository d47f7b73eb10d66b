import { reportCommonCall } from '../analytics/index.ts';
import { userCalls, zarn } from '../bridge/zarn.ts';
import { createAuthStore } from './auth-store.ts';
import { createStores } from './create-stores.ts';

const stores = createStores(zarn, localStorage, sessionStorage, reportCommonCall);

/** A feature store calls `userSwitch.register` once, next to its definition. */
export const userSwitch = stores.userSwitch;
export const turnOutcomes = stores.turnOutcomes;
export const useAppStore = stores.appStore;
export const useExpertStore = stores.expertStore;
export const useTeamStore = stores.teamStore;
export const useConnectorDirectoryStore = stores.connectorStore;
export const getConnectorDirectoryGeneration = () => useConnectorDirectoryStore.getState().sessionGeneration;
export const useComposerConnectors = stores.composerConnectors;
export const useHealthStore = stores.healthStore;
export const useToastStore = stores.toastStore;
export const { showToast } = useToastStore.getState();

export const useAuthStore = createAuthStore({
  zarn,
  onUserChange(uid) {
    const hadUser = userSwitch.user.isSignedIn;
    if (hadUser) userCalls.end();
    void userSwitch.switchTo(uid);
    // The next user must not see unsaved input of the previous one.
    if (hadUser || !uid) sessionStorage.clear();
  },
  onSignOutRequested: (deletesData) => userSwitch.expectDeletion(deletesData),
});
