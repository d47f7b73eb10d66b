import { type PageStorage, readStored } from './page-storage.ts';

/** Set this storage key to `true` to log how long it takes to send a message or open a conversation. */
const TIMING_SWITCH_KEY = 'zarn.debug-timing';
const TIMING_TTL_MS = 30_000;
const CHAT_UI_READY_TIMEOUT_MS = 3000;

type ChatUiSignal = 'page-mounted' | 'content-settled';
const READY_SIGNAL_COUNT = 2;

interface Phase {
  phase: string;
  stepMs: number;
  totalMs: number;
}

interface Measurement {
  conversationId: string;
  startedAt: number;
  markedAt: number;
  phases: Phase[];
}

interface Readiness {
  signals: Set<ChatUiSignal>;
  waiters: ((isReady: boolean) => void)[];
  timer?: ReturnType<typeof setTimeout>;
}

/** Tracks when a chat page is ready, and logs the phases leading up to it if timing is switched on. */
export class ChatTiming {
  readonly #storage: PageStorage;
  readonly #log: (text: string) => void;
  readonly #readiness = new Map<string, Readiness>();
  /** Set by the chat page. Its counts are added to the summary of a switch. */
  measurePage?: () => Record<string, number>;
  #send?: Measurement;
  #switch?: Measurement;

  constructor(storage: PageStorage, log: (text: string) => void) {
    this.#storage = storage;
    this.#log = log;
  }

  startSendTiming(): void {
    this.#send = this.#start('');
  }

  markSendTiming(name: string): void {
    const phase = mark(this.#send, name);
    if (phase) this.#log(`[send-timing] ${formatPhase(phase)}`);
    if (name === 'chat-page-visible') this.#send = undefined;
  }

  /** Writes a summary once the conversation's page is ready. */
  startSwitchTiming(conversationId: string, detail: () => Record<string, unknown>): void {
    const measurement = this.#start(conversationId);
    this.#switch = measurement;
    if (!measurement) return;
    void this.waitForChatUi(conversationId).then((isReady) => {
      if (this.#switch !== measurement) return;
      this.markSwitchTiming(isReady ? 'chat-page-visible' : 'timeout');
      this.#log(formatSwitchSummary({ ...measurement, detail: { ...detail(), ...this.measurePage?.() } }));
      this.#switch = undefined;
    });
  }

  markSwitchTiming(name: string): void {
    const phase = mark(this.#switch, name);
    if (phase) this.#log(`[switch-timing] ${formatPhase(phase)} conv=${this.#switch!.conversationId}`);
  }

  markChatUiReady(conversationId: string, signal: ChatUiSignal): void {
    const entry = this.#readinessOf(conversationId);
    if (entry.signals.add(signal).size >= READY_SIGNAL_COUNT) release(entry, true);
  }

  /** Call it when the conversation's page closes. */
  resetChatUi(conversationId: string): void {
    this.#readiness.get(conversationId)?.signals.clear();
  }

  /** Resolves to false on timeout. Concurrent callers share the first one's timeout. */
  waitForChatUi(conversationId: string, timeoutMs = CHAT_UI_READY_TIMEOUT_MS): Promise<boolean> {
    if (!conversationId.trim()) return Promise.resolve(false);
    const entry = this.#readinessOf(conversationId);
    if (entry.signals.size >= READY_SIGNAL_COUNT) return Promise.resolve(true);
    entry.timer ??= setTimeout(() => release(entry, false), timeoutMs);
    return new Promise((resolve) => entry.waiters.push(resolve));
  }

  #readinessOf(conversationId: string): Readiness {
    const entry = this.#readiness.get(conversationId) ?? { signals: new Set(), waiters: [] };
    this.#readiness.set(conversationId, entry);
    return entry;
  }

  #start(conversationId: string): Measurement | undefined {
    if (readStored(this.#storage, TIMING_SWITCH_KEY) !== true) return undefined;
    const now = performance.now();
    return { conversationId, startedAt: now, markedAt: now, phases: [] };
  }
}

function release(entry: Readiness, isReady: boolean): void {
  clearTimeout(entry.timer);
  entry.timer = undefined;
  for (const resolve of entry.waiters.splice(0)) resolve(isReady);
}

function mark(measurement: Measurement | undefined, name: string): Phase | undefined {
  const now = performance.now();
  if (!measurement || now - measurement.startedAt > TIMING_TTL_MS) return undefined;
  const phase = {
    phase: name,
    stepMs: Math.round(now - measurement.markedAt),
    totalMs: Math.round(now - measurement.startedAt),
  };
  measurement.markedAt = now;
  measurement.phases.push(phase);
  return phase;
}

function formatPhase({ phase, stepMs, totalMs }: Phase): string {
  return `${phase} step=${stepMs}ms total=${totalMs}ms`;
}

function formatSwitchSummary({
  conversationId,
  phases,
  detail,
}: Measurement & { detail: Record<string, unknown> }): string {
  const steps = phases.map(({ phase, stepMs, totalMs }) => `${phase}(${stepMs}/${totalMs}ms)`);
  const details = Object.entries(detail).flatMap(([name, value]) => (value === undefined ? [] : `${name}=${value}`));
  return [`[switch-timing:summary] conv=${conversationId} phases=[${steps.join(' ')}]`, ...details].join(' ');
}
