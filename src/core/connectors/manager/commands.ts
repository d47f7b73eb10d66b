/*
 * Publishes the bound connectors as commands for the agent: it starts the broker that receives the
 * calls, writes the shims that reach it, and lists the commands in two files. Methods take the
 * session and assert it again after waiting, so nothing is written for a user who has signed out
 * meanwhile.
 */
import { join } from 'node:path';
import { CONNECTOR_CLI_CONFIG_FILE } from '#shared/connectors/folders';
import { CONNECTOR_COMMAND_PREFIX, connectorIsPublic } from '#shared/connectors/ids';
import { type ConnectorCommandBroker, type InvocationResult, startConnectorCommandBroker } from '../broker/broker.ts';
import { atomicJson } from '../store/durable.ts';
import { type ConnectorSession, commandDir } from './layout.ts';
import type { ConnectorManagerOptions } from './options.ts';
import { readRegistry } from './registry.ts';
import type { Sessions } from './sessions.ts';

interface CommandsDeps extends Pick<ConnectorManagerOptions, 'platform' | 'hostScript'> {
  sessions: Sessions;
  node(): Promise<string>;
  invoke(
    session: ConnectorSession,
    id: string,
    args: string[],
    cwd: string,
    signal: AbortSignal,
  ): Promise<InvocationResult>;
}

/** What the agent sees of the connectors: their shims, the broker behind them, and the lists of commands. */
export class Commands {
  readonly #deps: CommandsDeps;
  #broker: Promise<ConnectorCommandBroker> | undefined;

  constructor(deps: CommandsDeps) {
    this.#deps = deps;
  }

  /** Starts the session's broker on first use. */
  async ensureBroker(session: ConnectorSession): Promise<ConnectorCommandBroker> {
    const { sessions, platform, invoke } = this.#deps;
    sessions.assert(session);
    // The promise is stored, not the broker, so callers that arrive during the start share it. The
    // broker keeps passing this session to `invoke`, so it has to be closed before another session
    // asks for one.
    const starting = (this.#broker ??= startConnectorCommandBroker({
      root: commandDir(session),
      platform,
      onInvoke: (...call) => invoke(session, ...call),
    }));
    const broker = await starting.catch((error: unknown) => {
      // A failed start is forgotten, so the next call tries again. The comparison keeps a late
      // failure from clearing a newer broker that was started after closeBroker.
      if (this.#broker === starting) this.#broker = undefined;
      throw error;
    });
    sessions.assert(session);
    return broker;
  }

  /** A broker that is still starting is closed once it has started. */
  closeBroker(): void {
    // A failed start is already reported by ensureBroker, so it is ignored here.
    this.#broker?.then((broker) => broker.close()).catch(() => undefined);
    this.#broker = undefined;
  }

  async writeShim(session: ConnectorSession, id: string): Promise<void> {
    const broker = await this.ensureBroker(session);
    const node = await this.#deps.node();
    // Providing Node can take a while, and the user may have signed out in the meantime.
    this.#deps.sessions.assert(session);
    broker.writeShim(id, node, this.#deps.hostScript);
  }

  writeCliNames(session: ConnectorSession): void {
    this.#deps.sessions.assert(session);
    // With only "mail" bound and enabled, the files hold ["znw-mail"] and
    // {"connectors":{"mail":{"commands":["znw-mail"]}}}. With none, they are written empty, which
    // withdraws the earlier commands.
    const ids = [...readRegistry(session)]
      .filter(([id, { bound, disabled }]) => connectorIsPublic(id) && bound && !disabled)
      .map(([id]) => id);
    const commandOf = (id: string) => CONNECTOR_COMMAND_PREFIX + id;
    const connectors = Object.fromEntries(ids.map((id) => [id, { commands: [commandOf(id)] }]));
    atomicJson(join(commandDir(session), 'cli-names.json'), ids.map(commandOf));
    atomicJson(join(commandDir(session), CONNECTOR_CLI_CONFIG_FILE), { connectors });
  }
}
