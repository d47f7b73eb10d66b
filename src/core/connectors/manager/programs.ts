/*
 * Turns a command-line connector package into a running process and judges its sign-in from what
 * it prints. `cli` finds the executable, prepares the profile folder and hands the command to the
 * process runner, while `assertCliStatus` sends the status command through `cli` and either
 * returns quietly or throws. The session is checked once the executable is known and again when
 * the program asks for a page to be opened, so an ended session neither starts a program nor opens
 * a page.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage } from '#shared/lib/errors';
import { connectorStatusReply } from '../cli-output.ts';
import { cliAuthFailure } from '../cli/authorization.ts';
import { type ConnectorProcessResult, runConnectorProcess } from '../cli/runner.ts';
import { ConnectorLifecycleError, refuse } from '../errors.ts';
import type { CliPackage } from '../package/read.ts';
import { type ConnectorSession, profileDir } from './layout.ts';
import type { ConnectorManagerOptions } from './options.ts';
import type { Sessions } from './sessions.ts';

/**
 * Three minutes, which applies when a call sets no `timeoutMs` of its own.
 */
const CLI_TIMEOUT_MS = 180_000;

interface CallOptions {
  signal: AbortSignal;
  stdin?: string;
  cwd?: string;
  timeoutMs?: number;
}

/** Runs the programs of command-line connectors, each with its profile folder as its home. */
export class Programs {
  readonly #options: ConnectorManagerOptions;
  readonly #sessions: Sessions;

  constructor(options: ConnectorManagerOptions, sessions: Sessions) {
    this.#options = options;
    this.#sessions = sessions;
  }

  async node(): Promise<string> {
    return (await this.#options.nodeProvider()) ?? refuse('连接器运行时不可用');
  }

  /**
   * A nonzero exit code is returned like any other result, so the caller has to check `exitCode`
   * and `outputTruncated` itself.
   */
  async cli(
    session: ConnectorSession,
    pack: CliPackage,
    args: string[],
    call: CallOptions,
  ): Promise<ConnectorProcessResult> {
    const {
      logger,
      platform,
      urlOpener,
      processRunner = (options) => runConnectorProcess(options, platform),
    } = this.#options;
    const { runtime, lifecycle, authorizationDomains } = pack.config;
    const { id, version } = pack.manifest;
    const entry = join(pack.directory, runtime.entry);
    // With kind `node`, runtime args `['--json']` and args `['status']`, this runs Node with
    // `[entry, '--json', 'status']`. For another kind the entry is the executable and `script`
    // stays empty.
    const [executable, ...script] = runtime.kind === 'node' ? [await this.node(), entry] : [entry];
    // The session may have ended during the wait for the Node path, so this comes before the
    // folder is made.
    this.#sessions.assert(session, call.signal);
    const profile = profileDir(session, id);
    // `recursive` also makes an existing folder acceptable. The owner-only mode applies just to
    // folders created here.
    mkdirSync(profile, { recursive: true, mode: 0o700 });

    // The stage matters only for the log. The arguments are compared by content with the
    // manifest's lifecycle commands, and a call that matches none of them runs without log lines.
    const stage = Object.keys(lifecycle).find((name) => JSON.stringify(lifecycle[name]) === JSON.stringify(args));
    if (stage) logger.info(`[connectors] 生命周期开始 id=${id} version=${version} stage=${stage}`);
    const startedAt = Date.now();
    const result = await processRunner({
      executable,
      args: [...script, ...runtime.args, ...args],
      cwd: call.cwd ?? profile,
      env: profileEnvironment(profile),
      signal: call.signal,
      stdin: call.stdin,
      timeoutMs: call.timeoutMs ?? CLI_TIMEOUT_MS,
      authorizationDomains,
      // Without a `urlOpener` the request is dropped. A page that can't be opened is only logged,
      // and the program keeps running.
      onAuthorizationEvent: ({ url }) => {
        this.#sessions.assert(session);
        urlOpener?.(url).catch((error) => logger.warn(`[connectors] 无法打开授权页面: ${errorMessage(error)}`));
      },
    });
    const outcome = `exit=${result.exitCode} elapsedMs=${Date.now() - startedAt} truncated=${result.outputTruncated}`;
    if (stage) logger.info(`[connectors] 生命周期结束 id=${id} stage=${stage} ${outcome}`);
    return result;
  }

  /** Throws unless the program reports that the user is signed in. */
  async assertCliStatus(session: ConnectorSession, pack: CliPackage, signal: AbortSignal): Promise<void> {
    const { status } = pack.config.lifecycle;
    // A package without a status command passes only if it declares that it needs no sign-in.
    if (!status) {
      if (pack.manifest.auth.mode === 'none') return;
      throw new ConnectorLifecycleError('连接器缺少登录状态检查', 'STATUS_COMMAND_MISSING');
    }
    const { exitCode, stdout, stderr, outputTruncated } = await this.cli(session, pack, status, { signal });
    // The exit code comes first, because a failed program explains itself on stderr and its stdout
    // need not follow the protocol.
    if (exitCode !== 0) throw cliAuthFailure(stderr);
    // Checked before parsing, since a reply that was cut off would otherwise be reported as a
    // protocol error.
    if (outputTruncated)
      throw new ConnectorLifecycleError('连接器状态输出超过限制，请联系研发排查', 'STATUS_OUTPUT_TRUNCATED');
    const reply = connectorStatusReply(stdout);
    if (!reply) throw new ConnectorLifecycleError('连接器状态输出不符合协议', 'STATUS_PROTOCOL_INVALID');
    if (!reply.authenticated)
      throw new ConnectorLifecycleError('连接器未通过登录状态检查（AUTH_REQUIRED）', 'AUTH_REQUIRED');
  }
}

/**
 * Covers the home and configuration variables of Windows and Unix alike, so a program that looks
 * up either kind lands in the connector's own profile. The operation id is new for each run.
 */
function profileEnvironment(profile: string): Record<string, string> {
  return {
    HOME: profile,
    USERPROFILE: profile,
    APPDATA: join(profile, 'AppData', 'Roaming'),
    LOCALAPPDATA: join(profile, 'AppData', 'Local'),
    XDG_CONFIG_HOME: join(profile, '.config'),
    TAMSEL_CONNECTOR_PROFILE: profile,
    DEVU_CONNECTOR_PROFILE: profile,
    DEVU_CONNECTOR_OPERATION_ID: randomUUID(),
  };
}
