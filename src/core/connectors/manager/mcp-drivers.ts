/*
 * Shares MCP drivers between calls and decides when each is disconnected. A call enters through
 * use, which finds or creates a slot for the connector id and package digest, counts itself in,
 * and on leaving restarts the idle timer and drops outdated versions. Unbinding goes through
 * revoke, which also bars older drivers from saving OAuth data. Drivers get their secrets through
 * callbacks that read them on demand.
 */
import { stringOf } from '#shared/lib/fields';
import type { McpDriver, McpDriverOptions } from '../collaborators.ts';
import { refuse } from '../errors.ts';
import type { McpPackage } from '../package/read.ts';
import type { OperationGate } from './gate.ts';
import type { ConnectorSession } from './layout.ts';
import type { ConnectorManagerOptions } from './options.ts';
import { readRegistry } from './registry.ts';
import type { Secrets } from './secrets.ts';
import type { Sessions } from './sessions.ts';

/**
 * Five minutes, used when the options leave the timeout undefined. An explicit 0 is kept.
 */
const MCP_IDLE_TIMEOUT_MS = 300_000;
export const DEFAULT_SECRET_REF = 'token';

interface McpDriversDeps {
  options: ConnectorManagerOptions;
  sessions: Sessions;
  gate: OperationGate;
  secrets: Secrets;
}

/**
 * One connected package version. While uses is above 0, neither retire nor the idle timer closes
 * it; closeAll does so regardless.
 */
interface Slot {
  id: string;
  digest: string;
  driver: McpDriver;
  uses: number;
  idleTimer?: NodeJS.Timeout;
}

/** Keeps one MCP driver per connector version connected between calls, and disconnects it when it is idle. */
export class McpDrivers {
  readonly #deps: McpDriversDeps;
  /** Only those of the current session. */
  readonly #slots = new Set<Slot>();
  /** How often each connector was unbound. A driver from before an unbind may not store secrets. */
  readonly #unbinds = new Map<string, number>();

  constructor(deps: McpDriversDeps) {
    this.#deps = deps;
  }

  /** The driver is not disconnected while `work` runs, unless the session ends. */
  async use<T>(session: ConnectorSession, pack: McpPackage, work: (driver: McpDriver) => Promise<T>): Promise<T> {
    // Comes before the try block: if the session check or driver creation throws, no count was
    // raised and none must be lowered.
    const slot = this.#slotFor(session, pack);
    slot.uses += 1;
    clearTimeout(slot.idleTimer);
    try {
      return await work(slot.driver);
    } finally {
      slot.uses -= 1;
      // The slot is gone if closeAll ran during the work. Arming a timer for it then would be
      // pointless.
      if (this.#slots.has(slot)) {
        this.#keepWarm(slot);
        // The registry is read again because the version may have changed during the work. If A
        // was in use while B was installed, the last call on A closes it here. With no registry
        // entry, the connector's idle drivers all go, this one included.
        await this.retire(slot.id, readRegistry(session).get(slot.id)?.digest);
      }
    }
  }

  /** Disconnects the connector's idle drivers, except that of the package with `keptDigest`. */
  async retire(id: string, keptDigest?: string): Promise<void> {
    const idle = [...this.#slots].filter((slot) => slot.id === id && slot.digest !== keptDigest && slot.uses === 0);
    await Promise.all(idle.map((slot) => this.#close(slot)));
  }

  revoke(id: string): Promise<void> {
    // Raised before retiring, because a driver that is still in use survives retire. The changed
    // count is what stops it from saving secrets later.
    this.#unbinds.set(id, (this.#unbinds.get(id) ?? 0) + 1);
    return this.retire(id);
  }

  closeAll(): void {
    // Each close removes its slot before its first await, so the set is empty when this returns.
    // Deleting from a Set during iteration is allowed.
    for (const slot of this.#slots) void this.#close(slot);
  }

  #slotFor(session: ConnectorSession, pack: McpPackage): Slot {
    const {
      manifest: { id },
      digest,
    } = pack;
    this.#deps.sessions.assert(session);
    // There is no await between this lookup and the add below, so two concurrent calls for the
    // same version cannot create two drivers.
    const known = [...this.#slots].find((slot) => slot.id === id && slot.digest === digest);
    if (known) return known;
    const slot = {
      id,
      digest,
      uses: 0,
      driver: this.#deps.options.createMcpDriver(this.#driverOptions(session, pack)),
    };
    this.#slots.add(slot);
    return slot;
  }

  #keepWarm(slot: Slot): void {
    const { mcpIdleTimeoutMs = MCP_IDLE_TIMEOUT_MS } = this.#deps.options;
    clearTimeout(slot.idleTimer);
    // With two overlapping calls, the first to finish leaves uses at 1 and sets no timer; the
    // second does. unref lets the process exit while the timer is pending.
    if (slot.uses === 0) slot.idleTimer = setTimeout(() => void this.#close(slot), mcpIdleTimeoutMs).unref();
  }

  async #close(slot: Slot): Promise<void> {
    // Removed before disconnecting, so that a new call creates a fresh driver instead of getting
    // one that is going down.
    this.#slots.delete(slot);
    clearTimeout(slot.idleTimer);
    await slot.driver.disconnect().catch(() => undefined);
  }

  #driverOptions(session: ConnectorSession, { manifest: { id }, config }: McpPackage): McpDriverOptions {
    const { options, sessions, gate, secrets } = this.#deps;
    const { url, authentication } = config;
    const allowedDomains = [...new Set([new URL(url).hostname, ...authentication.authorizationDomains])];
    const common: McpDriverOptions = {
      url,
      allowedDomains,
      fetcher: options.mcpFetcher,
      async resolveSecret(name) {
        return stringOf((await secrets.read(session, id))[name]);
      },
    };
    if (authentication.kind === 'token') {
      // A query parameter takes precedence over a header. With neither configured, the secret
      // named 'token' is sent in Authorization with the prefix 'Bearer '; another header such as
      // X-Key gets an empty prefix.
      const { queryParameter, headerName = 'Authorization', secretRef = DEFAULT_SECRET_REF } = authentication;
      if (queryParameter) return { ...common, query: { [queryParameter]: { secretRef } } };
      const prefix = headerName.toLowerCase() === 'authorization' ? 'Bearer ' : '';
      return { ...common, headers: { [headerName]: { secretRef, prefix } } };
    }
    if (authentication.kind !== 'oauth2') return common;

    // Captured when the driver is created. If it is undefined here and revoke later sets it to 1,
    // saves from this driver are refused.
    const unbinds = this.#unbinds.get(id);
    const assertNotUnbound = () => {
      // The gate check covers an unbind still in progress, the count one that already got as far
      // as revoke.
      if (gate.isRunning(session, id, 'unbind') || this.#unbinds.get(id) !== unbinds) refuse('连接器正在断开');
    };
    const { scopes, clientId, clientSecretRef, authorizationServer } = authentication;
    return {
      ...common,
      oauth: {
        allowedDomains,
        scopes,
        clientId,
        clientSecretRef,
        authorizationServer,
        store: {
          load: async () => (await secrets.read(session, id)).oauth,
          // Merges into the current secrets so that other entries survive. The check is handed to
          // save because an unbind may begin while the read is awaited.
          save: async (oauth) =>
            secrets.save(session, id, { ...(await secrets.read(session, id)), oauth }, assertNotUnbound),
        },
        async openAuthorizationUrl(address) {
          sessions.assert(session);
          await (options.urlOpener ?? refuse('浏览器授权不可用'))(address);
        },
      },
    };
  }
}
