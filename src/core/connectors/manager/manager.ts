/*
 * Builds the collaborators of the connector subsystem once and puts them behind a single object.
 * Most public calls only forward to an operation function together with the shared context, so
 * nearly all state lives in the context's members and not here. Those members share one Sessions
 * instance, which is how work gets tied to a login session. Change notices from the legacy manager
 * and from Sessions go through the same emitter to the registered listeners.
 */
import type {
  ConnectorDefinition,
  ConnectorDirectory,
  ConnectorInstallOptions,
  ConnectorState,
} from '#shared/connectors/connectors';
import type { InvocationResult } from '../broker/broker.ts';
import { throwReadable } from '../errors.ts';
import { checkUpdate, install, rollback } from '../operations/install.ts';
import { invoke } from '../operations/invoke.ts';
import { definitions, list } from '../operations/listing.ts';
import { login } from '../operations/login.ts';
import { noteSkillUninstalled, resyncSkills } from '../operations/resync.ts';
import { setEnabled, unbind } from '../operations/unbind.ts';
import { Commands } from './commands.ts';
import type { ManagerContext } from './context.ts';
import { OperationGate } from './gate.ts';
import type { ConnectorSession } from './layout.ts';
import { McpDrivers } from './mcp-drivers.ts';
import type { ConnectorManagerOptions } from './options.ts';
import { CLOUD_PACKAGE_REQUIRED_CONNECTOR_IDS, Packages } from './packages.ts';
import { Programs } from './programs.ts';
import { Secrets } from './secrets.ts';
import { Sessions } from './sessions.ts';

/** Owns the signed-in user's connectors. It serves signed packages itself and hands the others to `legacy`. */
export class ConnectorManager {
  readonly #context: ManagerContext;
  readonly #listeners = new Set<() => void>();

  constructor(options: ConnectorManagerOptions) {
    const { logger, limits, excludedConnectorIds = [] } = options;
    // Looks up the listeners at emit time, so those registered after construction are reached too.
    // A listener that throws stops the remaining ones and the error goes to whoever emitted.
    const emit = () => this.#listeners.forEach((listener) => listener());
    // Caller exclusions and the connectors that need a cloud package are joined, so the legacy
    // manager gets both: ['a'] plus a required 'b' gives ['a', 'b'].
    const legacy = options.createLegacy([...excludedConnectorIds, ...CLOUD_PACKAGE_REQUIRED_CONNECTOR_IDS]);
    legacy.onChanged(emit);
    const sessions = new Sessions(options.dovrinRootProvider, emit);
    const gate = new OperationGate(sessions, logger);
    const secrets = new Secrets(sessions, options.secretCodec);
    const programs = new Programs(options, sessions);
    this.#context = {
      logger,
      limits,
      legacy,
      sessions,
      gate,
      secrets,
      programs,
      packages: new Packages(options, sessions, legacy),
      drivers: new McpDrivers({ options, sessions, gate, secrets }),
      commands: new Commands({
        ...options,
        sessions,
        node: () => programs.node(),
        // Runs through this.invoke, so these calls also get readable errors. The context is still
        // unassigned while this literal is evaluated, so the callback must not be called from the
        // Commands constructor.
        invoke: (...call) => this.invoke(...call),
      }),
    };
  }

  get sessionEpoch(): number {
    return this.#context.sessions.epoch;
  }

  session(): ConnectorSession {
    return this.#context.sessions.enter();
  }

  definitions(): Promise<ConnectorDefinition[]> {
    return definitions(this.#context);
  }

  list(): Promise<ConnectorState[]> {
    return list(this.#context);
  }

  install(id: string, options?: ConnectorInstallOptions): Promise<ConnectorState> {
    return install(this.#context, id, options);
  }

  checkUpdate(id: string): Promise<ConnectorState> {
    return checkUpdate(this.#context, id);
  }

  rollback(id: string): Promise<ConnectorState> {
    return rollback(this.#context, id);
  }

  login(id: string, credential?: string): Promise<ConnectorState> {
    return login(this.#context, id, credential);
  }

  unbind(id: string): Promise<ConnectorState> {
    return unbind(this.#context, id);
  }

  setEnabled(id: string, enabled: boolean): Promise<ConnectorState> {
    return setEnabled(this.#context, id, enabled);
  }

  cancel(id: string): Promise<void> {
    return this.#context.gate.cancel(id);
  }

  /**
   * The caller passes the session explicitly, so a call stays tied to the one it began with even
   * if another has started since. Rejections go through throwReadable before they reach the
   * caller.
   */
  invoke(
    session: ConnectorSession,
    id: string,
    args: string[],
    cwd: string,
    signal: AbortSignal,
  ): Promise<InvocationResult> {
    return invoke(this.#context, { session, id, args, cwd, signal }).catch(throwReadable);
  }

  resyncSkills(): Promise<void> {
    return resyncSkills(this.#context);
  }

  noteSkillUninstalled(name: string): Promise<void> {
    return noteSkillUninstalled(this.#context, name);
  }

  /**
   * The legacy manager holds the stored directory and packages gets the same value. If nothing is
   * restored, undefined replaces the directory that packages had before.
   */
  restoreDirectory(scope: string): ConnectorDirectory | undefined {
    const { legacy, packages } = this.#context;
    packages.directory = legacy.restoreDirectory(scope);
    return packages.directory;
  }

  saveDirectory(scope: string, directory: ConnectorDirectory): void {
    const { legacy, packages } = this.#context;
    // Saving comes first: if it throws, packages keeps its previous directory.
    legacy.saveDirectory(scope, directory);
    packages.directory = directory;
  }

  /** Aborts all work of the login session and drops its caches and connections, without waiting. */
  invalidateSession(): void {
    // The session ends before anything is aborted or closed, so code woken by the later steps
    // already finds it over. Nothing is awaited, so no other task runs between these steps.
    const { sessions, gate, packages, drivers, commands, legacy } = this.#context;
    sessions.end();
    gate.abortAll();
    packages.forget();
    drivers.closeAll();
    commands.closeBroker();
    legacy.endSession();
  }

  /**
   * Returns the unsubscribe function. Listeners are held in a Set, so registering the same
   * function twice calls it once, and either unsubscribe removes it.
   */
  onChanged(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }
}
