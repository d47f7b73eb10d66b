/*
 * Signs the user in to an installed connector and marks it as connected only once the sign-in has
 * been tried out. A CLI package runs its own login command and then its status check; an MCP
 * package stores the given credentials, connects and lists its tools. Either path throws on
 * failure, which keeps `login` from reaching the commit that sets `bound` and "ready".
 */
import type { ConnectorState } from '#shared/connectors/connectors';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { commitActivation } from '../activation/activation.ts';
import { connectorJsonDocuments } from '../cli-output.ts';
import { cliAuthFailure } from '../cli/authorization.ts';
import { refuse } from '../errors.ts';
import type { ManagerContext } from '../manager/context.ts';
import type { ConnectorSession } from '../manager/layout.ts';
import { DEFAULT_SECRET_REF } from '../manager/mcp-drivers.ts';
import { stateOf } from '../manager/registry.ts';
import { parseCredential } from '../manager/secrets.ts';
import { type CliPackage, type McpPackage, isCliPackage, isMcpPackage } from '../package/read.ts';

const NOT_INSTALLED = '请先安装已验证的连接器版本';

interface Attempt {
  session: ConnectorSession;
  credential: string | undefined;
  signal: AbortSignal;
}

export function login(context: ManagerContext, id: string, credential?: string): Promise<ConnectorState> {
  const { gate, sessions, packages, commands, legacy } = context;
  return gate.operation(id, async (session, signal) => {
    // A login retires the driver and may replace the secrets, which would pull them from under a
    // command that is still running.
    if (gate.isRunning(session, id, 'invocation')) refuse('连接器命令正在执行，请稍后重新授权');
    // There are three outcomes: an active package goes on to sign in, a package that can be
    // prepared but isn't active is refused as not installed, and an id without any package goes to
    // the legacy connectors.
    const pack = await packages.active(session, id, signal);
    if (!pack)
      return (await packages.prepareIn(session, id, signal)) ? refuse(NOT_INSTALLED) : legacy.login(id, credential);

    const attempt = { session, credential, signal };
    const warning = isCliPackage(pack) ? await loginWithProgram(context, pack, attempt) : undefined;
    if (isMcpPackage(pack)) await loginToServer(context, pack, attempt);
    sessions.assert(session, signal);
    // The default parameter calls `refuse` only when there is no entry at commit time, so a login
    // can't create an entry for a connector that isn't installed. Signing in also enables the
    // connector and clears the list of removed skills.
    const entry = await commitActivation(sessions, session, {
      pack,
      signal,
      entry: (current = refuse(NOT_INSTALLED)) => ({
        ...current,
        bound: true,
        disabled: false,
        health: 'ready',
        removedSkills: [],
      }),
    });
    await commands.writeShim(session, id);
    commands.writeCliNames(session);
    return { ...stateOf(id, entry), ...(warning && { warning }) };
  });
}

/** Returns a warning if the service granted only some of the permissions. */
async function loginWithProgram(
  { programs }: ManagerContext,
  pack: CliPackage,
  { session, credential, signal }: Attempt,
): Promise<string | undefined> {
  if (pack.manifest.auth.mode === 'none') return undefined;
  const { lifecycle, credentialInput, loginTimeoutMs: timeoutMs } = pack.config;
  if (credential && credentialInput !== 'stdin-json') refuse('连接器不支持表单凭据');
  const fields = parseCredential(pack.manifest, credential);
  // Stays undefined when the config names no `credentialInput`, so the program then gets no form
  // fields on stdin.
  const stdin = credentialInput && JSON.stringify(fields);
  const args = lifecycle.login ?? refuse('连接器缺少登录命令');
  const { exitCode, stdout, stderr } = await programs.cli(session, pack, args, { signal, stdin, timeoutMs });
  if (exitCode !== 0) throw cliAuthFailure(stderr);
  // Exit code 0 from the login command isn't enough; the program must also confirm the sign-in
  // through its status.
  await programs.assertCliStatus(session, pack, signal);
  // Only the last JSON document in stdout counts. A progress document followed by
  // `{"warning":"PARTIAL_AUTHORIZATION"}` gives the warning, while the same text in an earlier
  // document doesn't.
  const isPartial = fieldsOf(connectorJsonDocuments(stdout).at(-1)).warning === 'PARTIAL_AUTHORIZATION';
  return isPartial ? '已连接，部分权限未授予，相关功能可能需要补充授权。' : undefined;
}

async function loginToServer(
  { sessions, secrets, drivers }: ManagerContext,
  pack: McpPackage,
  { session, credential, signal }: Attempt,
): Promise<void> {
  const { manifest } = pack;
  const { id } = manifest;
  const { kind, secretRef = DEFAULT_SECRET_REF } = pack.config.authentication;
  // Must be taken before the first save, or a failed attempt would restore the rejected token.
  const restoreSecrets = secrets.snapshot(session, id);
  try {
    if (kind === 'token') {
      const fields = parseCredential(manifest, credential);
      if (!textOf(fields[secretRef])) refuse('请填写连接器访问令牌');
      await secrets.save(session, id, fields);
    } else if (kind === 'oauth2' && manifest.auth.fields) {
      const fields = parseCredential(manifest, credential);
      // The form's fields are laid over the stored secrets, so a stored value under another name
      // survives, and one under the same name is replaced.
      await secrets.save(session, id, { ...(await secrets.read(session, id)), ...fields });
    }
    // A driver that is still connected would skip the handshake, which is where the browser can be opened.
    await drivers.retire(id);
    await drivers.use(session, pack, async (driver) => {
      await driver.connect({ signal, interactive: true });
      await driver.listTools({ signal });
    });
  } catch (error) {
    // Only a token login is undone; for the other kinds, what was saved stays. The driver is
    // retired before the old secrets return, so none stays connected with the rejected token.
    if (kind === 'token') {
      sessions.assert(session);
      await drivers.retire(id);
      restoreSecrets();
    }
    throw error;
  }
}
