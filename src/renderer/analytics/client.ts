/*
 * Queues events until the first start has settled, then passes them to the SDK, or drops them if
 * tracking is off or could not start. A start reads the config and version, replaces the stamp,
 * sets up the SDK and settles the state, and settling empties the queue through the normal send
 * path.
 */
import type { ZarnApi } from '#shared/bridge/contract';
import type { TrackingConfig } from '#shared/desktop/tracking';
import {
  configureSdk,
  type EventData,
  ignoreFailure,
  observeRequestBody,
  type OrvashSdk,
  type Stamp,
  wrapFinalSendData,
} from './sdk.ts';
import { ORVASH_EL, ORVASH_EN, ORVASH_TP, type Track } from './vocabulary.ts';

const PENDING_EVENTS_MAX = 100;

export interface TrackingClientDeps {
  app: Pick<ZarnApi['app'], 'getTrackingConfig' | 'getVersion'>;
  tracking: ZarnApi['tracking'];
  loadSdk(): Promise<OrvashSdk | undefined>;
}

export function createTrackingClient({ app, tracking, loadSdk }: TrackingClientDeps) {
  /** Undefined until the first start has finished. Events are queued until then. */
  let state: 'ready' | 'unavailable' | undefined;
  let sdk: OrvashSdk | undefined;
  let stamp: Stamp = {};
  let desiredEnabled = true;
  const pending: EventData[] = [];

  function send(event: EventData): void {
    // While the state is undefined, events wait; beyond 100 the newest are dropped. In the
    // "unavailable" state they are dropped at once.
    if (state === 'ready') ignoreFailure(() => sdk?.trackEvent(event));
    else if (!state && pending.length < PENDING_EVENTS_MAX) pending.push(event);
  }

  function settle(isReady: boolean): void {
    // The switch is read here, after the SDK has loaded, so switching off during the load still
    // wins over a successful start.
    state = isReady && desiredEnabled ? 'ready' : 'unavailable';
    // The state must be set first: send then delivers or drops these events instead of queuing
    // them again.
    for (const event of pending.splice(0)) send(event);
  }

  async function initOrvashClient(config: TrackingConfig): Promise<boolean> {
    try {
      sdk = await loadSdk();
      if (!sdk) return false;
      configureSdk(sdk, config);
      // A getter is passed because initTracking replaces the whole stamp object.
      wrapFinalSendData(sdk, () => stamp);
      observeRequestBody(sdk, (body) => void tracking.report(body).catch(() => undefined));
      return true;
    } catch (error) {
      console.warn('[tracking] ORVASH SDK 初始化失败:', error);
      return false;
    }
  }

  /** Call after each sign-in, because the switch is the user's. Never rejects. */
  async function initTracking(): Promise<void> {
    desiredEnabled = true;
    // Each call handles its own failure: without a version tracking still starts, but without a
    // config it settles as unavailable.
    const [config, version] = await Promise.all([
      app.getTrackingConfig().catch(() => undefined),
      app.getVersion().catch(() => ''),
    ]);
    if (!config?.enabled) return settle(false);
    stamp = { version, rf: config.machineId };
    settle(await initOrvashClient(config));
  }

  /** Follows the user's switch. Switch on only after the core has saved it, since the config depends on it. */
  async function setTrackingEnabled(isEnabled: boolean): Promise<void> {
    if (isEnabled) return initTracking();
    desiredEnabled = false;
    settle(false);
  }

  const track: Track = (kind, page, fields) =>
    send({ detail: { en: ORVASH_EN[kind], el: ORVASH_EL[kind], tp: ORVASH_TP[kind], cd: { ...fields, p: page } } });

  return { initTracking, setTrackingEnabled, track };
}
