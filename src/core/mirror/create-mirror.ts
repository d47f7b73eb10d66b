import { type Feature, formatError, type UserArea, type UserScope } from '#core/base';
import type { PhoneTurns } from '#core/chat';
import { MobileChatStore } from './chat/chat-store.ts';
import { SentFiles } from './conversations/sent-files.ts';
import { PhonePelvoSessionMap } from './conversations/session-map.ts';
import type { PhoneRecords, PhoneSession, PhoneSessionDeps } from './phone-session.ts';

interface Entered extends PhoneRecords {
  user: UserScope;
  opening?: Promise<PhoneSession>;
  session?: PhoneSession;
}

interface Mirror extends Omit<Feature, 'handlers'> {
  phoneTurns: PhoneTurns;
  /** Resolves once this computer has the changes that other devices made while it was offline. Never rejects. */
  whenCaughtUp(): Promise<void>;
  /** Starts the relay's local servers, and returns their URL for the gateway. Never rejects. */
  relayUrl(): Promise<string | undefined>;
  refreshRelayWorkspaces(): void;
  /** Ends the phone's turns after the agent has exited. The gateway may wait for it forever. */
  endTurns(): void;
  /** Stops one of these turns, and says why on both devices. */
  stopTurn(id: string, reason: string): void;
  notifyCronChanged(): void;
}

/** Connects the user's phone with the local agent, and shows in the window what the phone does. */
export function createMirror(deps: PhoneSessionDeps): Mirror {
  const { log, runtime, frameworks, routes, addresses } = deps;
  let entered: Entered | undefined;
  let isSignedIn = false;

  /** Loaded on first use, so that the start doesn't wait for it. */
  const openSession = (own: Entered) =>
    (own.opening ??= import('./phone-session.ts').then(async ({ openPhoneSession }) => {
      own.session = await openPhoneSession(deps, own.user, own);
      return own.session;
    }));

  const isEnabled = () => {
    const { enabled, wsUrl } = runtime.channel.getPelvoChannel();
    return enabled && Boolean(wsUrl ?? addresses().phoneRelay);
  };

  /** Returns undefined if the phone channel is off, or if the user leaves meanwhile. */
  async function currentSession(): Promise<PhoneSession | undefined> {
    const own = entered;
    const session = own && isEnabled() ? await openSession(own).catch(() => undefined) : undefined;
    return own === entered ? session : undefined;
  }

  /** Brings the relay in line with the sign-in state and the channel settings. Never rejects. */
  async function syncRelay(): Promise<void> {
    const own = entered;
    if (!own || !isSignedIn || !isEnabled()) {
      own?.session?.relay.stop();
      return log.info('云端渠道未启用，ws/link 已断开');
    }
    try {
      const { relay } = await openSession(own);
      if (own !== entered || !isSignedIn || !isEnabled()) return;
      const { wsUrl, uid = own.user.uid } = runtime.channel.getPelvoChannel();
      relay.setDeviceName(runtime.channel.getDeviceName());
      await relay.start({ wsUrl, uid, allowMobileConnect: runtime.channel.getAllowMobileConnect() });
    } catch (error) {
      log.warn(`云端连接失败: ${formatError(error)}`);
    }
  }

  const userArea: UserArea = {
    async enter(user) {
      const { root } = user;
      const [sessionMap, sentFiles] = await Promise.all([
        PhonePelvoSessionMap.open(root, log),
        SentFiles.open(root, log),
      ]);
      entered = { user, sessionMap, sentFiles, mobileStore: new MobileChatStore(root, log) };
    },
    async leave() {
      const own = entered;
      entered = undefined;
      isSignedIn = false;
      // A running session stops at once, before the next area is left.
      const session = own?.session ?? (await own?.opening?.catch(() => undefined));
      await Promise.all([session?.close(), own?.sessionMap.close(), own?.sentFiles.close(), own?.mobileStore.close()]);
    },
  };

  runtime.channel.onChange(() => isSignedIn && void syncRelay());
  routes.onChange(() => entered?.session?.relay.reconnect());
  frameworks.setPhoneTopics({
    getByPhoneConvId: (id) => entered?.sessionMap.getByPhoneConvId(id),
    getByLocalSessionId: (id) => entered?.sessionMap.getByLocalSessionId(id),
    unbindPhone: (id) => entered?.sessionMap.unbindPhone(id),
    withSentFiles: (id, messages) => entered?.sentFiles.addTo(id, messages) ?? messages,
    beforeDelete: (id) => entered?.session?.beforeDelete(id),
    forget(id) {
      entered?.sentFiles.forget(id);
      entered?.mobileStore.forget(entered.sessionMap.getByLocalSessionId(id)?.phoneConvId ?? id);
      entered?.sessionMap.unbindSession(id);
    },
  });

  const phoneTurns: PhoneTurns = {
    approvals: () => entered?.session?.cards.approvals() ?? [],
    prompts: () => entered?.session?.cards.prompts() ?? [],
    resolveMobileApproval: async (...args) => entered?.session?.cards.resolveMobileApproval(...args) ?? false,
    resolveMobileAskUser: async (...args) => entered?.session?.cards.resolveMobileAskUser(...args) ?? false,
    cancelMobileHitlOnAbort: (id) => entered?.session?.cards.cancelMobileHitlOnAbort(id),
    endTurns: (id) => entered?.session?.turns.endAll(id),
    noteOpened: (id) => void entered?.session?.updates.noteOpened(id),
  };

  return {
    userAreas: [userArea],
    async onSignIn(signal) {
      isSignedIn = true;
      await syncRelay();
      if (!signal.aborted) await runtime.syncDovrinPelvo();
    },
    onSignOut() {
      isSignedIn = false;
      return syncRelay();
    },
    dispose: () => userArea.leave(),
    phoneTurns,
    whenCaughtUp: async () => (await currentSession())?.whenCaughtUp(),
    relayUrl: async () => (await currentSession())?.relay.listen(),
    endTurns: () => entered?.session?.relay.endTurns(),
    stopTurn: (id, reason) => entered?.session?.relay.stopTurn(id, reason),
    refreshRelayWorkspaces: () => void entered?.session?.relay.refreshWorkspacesCache(),
    notifyCronChanged: () => entered?.session?.relay.notifyCronChanged(),
  };
}
