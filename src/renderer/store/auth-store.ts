import { create, type StoreApi, type UseBoundStore } from 'zustand';
import type { AuthStatus, PublicSession } from '#shared/account/account';
import type { ZarnApi } from '#shared/bridge/contract';
import { errorCode } from '#shared/lib/errors';

export interface AuthState {
  /** Undefined until the core reports it. */
  status?: AuthStatus;
  /** The cloud has rejected the stored credential. */
  reloginRequired: boolean;
  startLogin(): Promise<PublicSession>;
  logout(options?: { deleteLocalData?: boolean }): Promise<void>;
}

export interface AuthStoreDeps {
  zarn: ZarnApi;
  /** Called with the user id on sign-in, and with undefined on sign-out or if nobody is signed in at the start. */
  onUserChange(uid: string | undefined): void;
  /** Called before each sign-out, and with false if the core refuses it. */
  onSignOutRequested(deletesData: boolean): void;
}

export function createAuthStore({
  zarn,
  onUserChange,
  onSignOutRequested,
}: AuthStoreDeps): UseBoundStore<StoreApi<AuthState>> {
  return create<AuthState>()((set) => {
    /** Null until the core reports it. */
    let current: string | undefined | null = null;

    function accept(status: AuthStatus): void {
      const user = status.phase === 'authenticated' ? status.session.user : undefined;
      const uid = user && (user.uid ?? user.unionId);
      if (uid !== current) {
        current = uid;
        onUserChange(uid);
      }
      set({ status });
    }

    zarn.auth.onEvent(accept);
    zarn.auth.onReloginRequired((reloginRequired) => set({ reloginRequired }));
    zarn.auth.getStatus().then(accept, () => undefined);
    zarn.auth.getReloginRequired().then(
      (reloginRequired) => set({ reloginRequired }),
      () => undefined,
    );

    return {
      reloginRequired: false,
      async startLogin() {
        const session = await zarn.auth.startLogin();
        accept({ phase: 'authenticated', session });
        return session;
      },
      async logout(options) {
        onSignOutRequested(options?.deleteLocalData === true);
        await zarn.auth.logout(options).catch((error: unknown) => {
          // Without its connection to the core, the page can't know how the sign-out ends.
          if (errorCode(error) !== 'BRIDGE_DISCONNECTED') onSignOutRequested(false);
          throw error;
        });
      },
    };
  });
}
