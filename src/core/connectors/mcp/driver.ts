/*
 * Keeps one session with a remote MCP server: it performs the handshake, lists the tools and calls
 * them by name. Listing and calling both go through `connect`, which has nothing to do once the
 * transport is connected. The exchanges run inside `Operations`, whose signal is handed to the
 * transport, so `disconnect` can abort them together. The transport holds the session and the
 * protocol version, the driver the tool listing and the shared connect promise.
 */
import { fieldsOf, isFields } from '#shared/lib/fields';
import type { McpCallOptions, McpDriver, McpDriverOptions } from '../collaborators.ts';
import { fail, sentCallError } from './errors.ts';
import { Operations } from './operations.ts';
import { checkSettings } from './settings.ts';
import { type McpTool, checkArguments, checkToolResult, readToolPages } from './tools.ts';
import { PROTOCOL_VERSION, Transport } from './transport.ts';

const SUPPORTED_PROTOCOLS = new Set(['2025-11-25', PROTOCOL_VERSION, '2025-03-26', '2024-11-05']);
const CLIENT_INFO = { name: 'pelvo-devu-connectors', version: '1.0.0' };
/**
 * The authorizer by default waits up to 240 seconds for the browser, so a limit below that would
 * cut off a sign-in first.
 */
const INTERACTIVE_TIMEOUT_MS = 300_000;
const DELETE_TIMEOUT_MS = 3000;

type ConnectOptions = McpCallOptions & { interactive?: boolean };

/** The client of one connector's remote MCP server. */
export class ConnectorMcpDriver implements McpDriver {
  readonly #transport: Transport;
  readonly #operations: Operations;
  /** The last complete listing. */
  #tools = new Map<string, McpTool>();
  #connecting: Promise<void> | undefined;
  /** Raised by `disconnect`, so that a connect from before it can't touch a newer session. */
  #generation = 0;

  constructor(options: McpDriverOptions) {
    this.#transport = new Transport(checkSettings(options));
    this.#operations = new Operations(options.timeoutMs);
  }

  async connect(options: ConnectOptions = {}): Promise<void> {
    if (this.#transport.connected) return options.signal?.throwIfAborted();
    const running = this.#connecting;
    // The joining caller's signal and limit apply to its own wait. The handshake keeps the options
    // of whoever started it, `interactive` included.
    if (running) return this.#operations.run(options, () => running);
    const connecting = (this.#connecting = this.#initialize(options));
    try {
      await connecting;
    } finally {
      // After a `disconnect` the field may already hold a newer handshake, which this one must not
      // clear.
      if (this.#connecting === connecting) this.#connecting = undefined;
    }
  }

  async listTools(options: McpCallOptions = {}): Promise<McpTool[]> {
    await this.connect(options);
    return this.#operations.run(options, async (signal) => {
      this.#tools = await readToolPages((params) => this.#transport.request('tools/list', params, signal));
      // A copy, so that a caller who changes a tool can't alter the definitions that `callTool`
      // checks against.
      return structuredClone([...this.#tools.values()]);
    });
  }

  async callTool(name: string, args: unknown, options: McpCallOptions = {}): Promise<unknown> {
    await this.connect(options);
    // A name missing from the cached listing costs one fresh listing, and only then fails as
    // UNKNOWN_TOOL.
    if (!this.#tools.has(name)) await this.listTools(options);
    const params = { name, arguments: checkArguments(this.#tools.get(name) ?? fail('UNKNOWN_TOOL'), args) };
    const call = this.#operations.run(options, async (signal) =>
      checkToolResult(await this.#transport.request('tools/call', params, signal)),
    );
    return call.catch((error: unknown) => {
      throw sentCallError(error);
    });
  }

  /** Never rejects. The driver can connect again afterwards. */
  async disconnect(): Promise<void> {
    const transport = this.#transport;
    // Read first, because the deletion below still needs it after the session is forgotten.
    const { sessionId } = transport;
    this.#generation += 1;
    this.#connecting = undefined;
    this.#tools.clear();
    transport.forgetSession();
    transport.protocolVersion = PROTOCOL_VERSION;
    // Has to come before the `run` below, or the deletion would be aborted with the rest.
    this.#operations.abortAll();
    if (!sessionId) return;
    await this.#operations
      .run({ timeoutMs: DELETE_TIMEOUT_MS }, (signal) => transport.deleteSession(sessionId, signal))
      .catch(() => undefined);
  }

  async #initialize({ interactive, signal: callerSignal, timeoutMs }: ConnectOptions): Promise<void> {
    const transport = this.#transport;
    const generation = this.#generation;
    const limits = { signal: callerSignal, timeoutMs: timeoutMs ?? (interactive ? INTERACTIVE_TIMEOUT_MS : undefined) };
    try {
      await this.#operations.run(limits, async (signal) => {
        const params = { protocolVersion: PROTOCOL_VERSION, capabilities: {}, clientInfo: CLIENT_INFO };
        // The protocol expects later HTTP requests to name the agreed version, so it is set before
        // the notification goes out.
        transport.protocolVersion = protocolOf(await transport.request('initialize', params, signal, { interactive }));
        await transport.request('notifications/initialized', undefined, signal);
        signal.throwIfAborted();
        if (generation !== this.#generation) fail('MCP_ABORTED');
        transport.connected = true;
      });
    } catch (error) {
      // After a `disconnect` the transport may already serve a newer handshake, whose session must
      // stay.
      if (generation === this.#generation) transport.forgetSession();
      throw error;
    }
  }
}

function protocolOf(result: unknown): string {
  const { protocolVersion, capabilities, serverInfo } = fieldsOf(result);
  const isSupported = typeof protocolVersion === 'string' && SUPPORTED_PROTOCOLS.has(protocolVersion);
  return isSupported && isFields(capabilities) && isFields(serverInfo) ? protocolVersion : fail('UNSUPPORTED_PROTOCOL');
}
