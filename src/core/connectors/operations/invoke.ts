/*
 * Runs a connector command for the agent and records what the outcome says about the sign-in. A
 * call is tracked by the gate, checked against the registry entry, and then given a pinned package
 * folder for as long as it runs. The package's type decides the route: a CLI program is started
 * with the arguments as they are, while an MCP server gets them translated into a tool listing or
 * a tool call. Both routes end in the same result of stdout, stderr and exit code. The session is
 * asserted again after the long waits, so that a late outcome isn't written under another session.
 */
import { CONNECTOR_COMMAND_PREFIX } from '#shared/connectors/ids';
import { errorCode } from '#shared/lib/errors';
import { fieldsOf, isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import type { InvocationResult } from '../broker/broker.ts';
import { cliAuthFailure } from '../cli/authorization.ts';
import { ConnectorMcpError, type McpDriver } from '../collaborators.ts';
import { isReadFailure, refuse } from '../errors.ts';
import type { ManagerContext } from '../manager/context.ts';
import { assertPublic } from '../manager/gate.ts';
import { type ConnectorSession, packageDirectory } from '../manager/layout.ts';
import { type ConnectorRegistryEntry, readRegistry } from '../manager/registry.ts';
import {
  type CliPackage,
  type ConnectorPackageDescriptor,
  type McpPackage,
  isCliPackage,
  readPreparedPackageV2,
} from '../package/read.ts';

const OUTPUT_CUT = '输出过多，后面的部分没有返回，结果不完整。';
const ACCESS_DENIED = 'ACCESS_DENIED（HTTP 403）：服务拒绝访问，请核查厂商权限、服务开通或额度；本机授权已保留。';

export interface Invocation {
  session: ConnectorSession;
  id: string;
  args: string[];
  cwd: string;
  signal: AbortSignal;
}

/** Runs one command of the agent. The package is verified before every call, so a changed file is never run. */
export function invoke(context: ManagerContext, call: Invocation): Promise<InvocationResult> {
  // Joins the gate's signal with the caller's, so either one can stop the call.
  return context.gate.track(call.session, call.id, 'invocation', (signal) =>
    invokePinned(context, { ...call, signal: AbortSignal.any([signal, call.signal]) }),
  );
}

async function invokePinned(context: ManagerContext, call: Invocation): Promise<InvocationResult> {
  const { gate, sessions, packages } = context;
  const { session, id, signal } = call;
  sessions.assert(session);
  assertPublic(id);
  const entry = readRegistry(session).get(id);
  // An unbind clears `bound` only after it has cancelled the running work, so a call arriving in
  // between would still see a bound entry. This check closes that gap.
  if (gate.isRunning(session, id, 'unbind')) refuse('连接器正在断开');
  if (!entry?.bound || entry.disabled) refuse('连接器尚未连接或已禁用');
  // A call that outlives an update says nothing about the new version.
  const note = (change: Partial<ConnectorRegistryEntry>) =>
    sessions.updateEntry(session, id, ({ digest }) => (digest === entry.digest ? change : {}));

  const folder = packageDirectory(session, entry.directory);
  // Taken before the package is read and released in the `finally`, so the folder stays pinned
  // through verification and the whole run, whether the call succeeds or fails.
  const unpin = packages.pin(folder);
  try {
    const pack = await readPreparedPackageV2(folder, id, packages.verification(signal)).catch(
      async (error: unknown) => {
        sessions.assert(session);
        // An abort or a failure to read says nothing about the package's content, so the entry is
        // left alone. Any other error unbinds the connector, and later calls then stop at the
        // `bound` check above.
        if (!signal.aborted && !isReadFailure(error)) await note({ bound: false, health: 'error' });
        throw error;
      },
    );
    sessions.assert(session);
    const result = await run(context, pack, call).catch(async (error: unknown) => {
      sessions.assert(session);
      if (signal.aborted || !(error instanceof ConnectorMcpError)) throw error;
      // Only a 401 or AUTH_REQUIRED unbinds. Other server errors, including a 403, set health to
      // "error" but keep the connector bound, so the next call may try again, and a success sets
      // it back to "ready".
      const isSignedOut = error.status === 401 || error.code === 'AUTH_REQUIRED';
      await note(isSignedOut ? { bound: false, health: 'auth-required' } : { health: 'error' });
      if (error.status === 403) refuse(ACCESS_DENIED);
      throw error;
    });
    // A command that fails for a reason other than the sign-in leaves health as it was, since a
    // wrong argument tells nothing about the connection.
    sessions.assert(session);
    // The program stays bound, because the agent may know its command for a new sign-in.
    if (isCliPackage(pack) && (await isSignedOut(context, pack, call, entry, result)))
      await note({ health: 'auth-required' });
    else if (result.exitCode === 0) await note({ health: 'ready' });
    return result;
  } finally {
    unpin();
  }
}

/** A status check can hang for minutes, and the agent waits for its command's output. */
const STATUS_TIMEOUT_MS = 15_000;
const SIGNED_OUT = ['AUTH_REQUIRED', 'AUTH_EXPIRED', 'INVALID_CREDENTIAL'];

/**
 * Asks the program for its status too: a command may be refused only for want of a permission, and others, such as its
 * help, succeed without a sign-in.
 */
async function isSignedOut(
  { programs }: ManagerContext,
  pack: CliPackage,
  { session, signal }: Invocation,
  { health }: ConnectorRegistryEntry,
  { exitCode, stderr }: InvocationResult,
): Promise<boolean> {
  const isRefusal = (error: unknown) => SIGNED_OUT.includes(errorCode(error) ?? '');
  // Decides whether the extra status check is worth its time. A success needs it only when health
  // is already "auth-required"; a failure needs it only when stderr reads as one of the codes
  // above. So exit code 0 with health "ready" returns without starting the program again.
  const mayBe = exitCode === 0 ? health === 'auth-required' : isRefusal(cliAuthFailure(stderr));
  if (!mayBe) return false;
  const limit = AbortSignal.any([signal, AbortSignal.timeout(STATUS_TIMEOUT_MS)]);
  // The status check has to fail with one of the sign-out codes to count. A failure with another
  // code gives `false`, so a slow or broken check doesn't mark the user as signed out.
  return programs.assertCliStatus(session, pack, limit).then(() => false, isRefusal);
}

async function run(
  { programs, drivers, limits }: ManagerContext,
  pack: ConnectorPackageDescriptor,
  call: Invocation,
): Promise<InvocationResult> {
  const { session, args, cwd, signal } = call;
  if (isCliPackage(pack)) {
    await limits.requireNoLimits('这个连接器的程序', { hasOneService: true });
    // A run that ends without an exit code is reported as 1, so the agent doesn't take it for a
    // success.
    const { stdout, stderr, exitCode, outputTruncated } = await programs.cli(session, pack, args, { signal, cwd });
    // A list that ends early would look complete.
    return { stdout, stderr: outputTruncated ? `${stderr}\n${OUTPUT_CUT}\n` : stderr, exitCode: exitCode ?? 1 };
  }
  await limits.requireHost((pack as McpPackage).config.url);
  const result = await drivers.use(session, pack as McpPackage, (driver) => callServer(driver, call));
  // An error that the tool itself reports still arrives as JSON in stdout, with exit code 1.
  // Failures of the connection throw instead and are sorted in `invokePinned`.
  return { stdout: JSON.stringify(result), stderr: '', exitCode: fieldsOf(result).isError === true ? 1 : 0 };
}

async function callServer(driver: McpDriver, { id, args, signal }: Invocation): Promise<unknown> {
  await driver.connect({ signal });
  const [command, tool, json = ''] = args;
  if (command === 'list-tools' && args.length === 1) return driver.listTools({ signal });
  // The JSON has to arrive as a single argument. `call search {"q":"a b"}` without quotes is split
  // by a shell into more than three arguments and gets the usage text.
  if (command !== 'call' || !tool || args.length !== 3) {
    refuse(`用法: ${CONNECTOR_COMMAND_PREFIX}${id} list-tools | call <tool> <JSON>`);
  }
  const toolArgs = parseJson(json);
  return isFields(toolArgs) ? driver.callTool(tool, toolArgs, { signal }) : refuse('工具参数必须是 JSON 对象');
}
