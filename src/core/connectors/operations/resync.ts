import { formatError } from '#core/base';
import { connectorIsPublic } from '#shared/connectors/ids';
import { areSkillsInPlace, commitActivation } from '../activation/activation.ts';
import { ConnectorLifecycleError } from '../errors.ts';
import type { ManagerContext } from '../manager/context.ts';
import type { ConnectorSession } from '../manager/layout.ts';
import { type ConnectorRegistryEntry, hasSignIn, readRegistry } from '../manager/registry.ts';
import { type CliPackage, isCliPackage } from '../package/read.ts';

/** Restores the skills and commands of the user's connectors. Never rejects. */
export async function resyncSkills(context: ManagerContext): Promise<void> {
  const { sessions, legacy, logger } = context;
  await Promise.all([
    legacy
      .resyncSkills()
      .catch((error: unknown) => logger.warn(`[connectors] 内置连接器技能恢复未完成: ${formatError(error)}`)),
    sessions.hasUser
      ? resyncPackages(context).catch(() => logger.warn('[connectors] 标准包技能恢复未完成'))
      : undefined,
  ]);
}

async function resyncPackages(context: ManagerContext): Promise<void> {
  const { sessions, gate, commands, logger } = context;
  const session = sessions.enter();
  await commands.ensureBroker(session);
  const ids = [...readRegistry(session).keys()].filter(connectorIsPublic);
  // The old commands don't reach the new broker. They come first, because a package may be locked just now, and a
  // status check may take minutes.
  for (const id of ids) {
    await commands.writeShim(session, id).catch((error: unknown) => {
      sessions.assert(session);
      logger.warn(`[connectors] 命令恢复失败 id=${id}: ${formatError(error)}`);
    });
  }
  for (const id of ids) {
    if (gate.isRunning(session, id, 'lifecycle', 'background')) continue;
    // The gate has logged a failure, and the other connectors don't depend on this one.
    const work = (_session: ConnectorSession, signal: AbortSignal) => restore(context, session, id, signal);
    await gate.operation(id, work, 'background').catch(() => undefined);
    sessions.assert(session);
  }
  commands.writeCliNames(session);
}

async function restore(
  context: ManagerContext,
  session: ConnectorSession,
  id: string,
  signal: AbortSignal,
): Promise<void> {
  const { sessions, packages, logger } = context;
  const pack = await packages.active(session, id, signal);
  const entry = readRegistry(session).get(id);
  if (!pack || !entry) return;
  const activate = (change: Partial<ConnectorRegistryEntry>) =>
    commitActivation(sessions, session, {
      pack,
      old: pack,
      signal,
      entry: (current = entry) => ({ ...current, ...change }),
    });

  const mayBeSignedIn = !hasSignIn(entry) && isCliPackage(pack) && pack.manifest.auth.mode === 'driver-managed';
  if (mayBeSignedIn && (await isSignedIn(context, session, pack, signal))) {
    await activate({ bound: true, health: 'ready' });
    logger.info(`[connectors] 已恢复受管授权 id=${id} version=${pack.manifest.version}`);
  } else if (!entry.disabled && !areSkillsInPlace(session, pack, entry)) {
    // A disabled connector keeps its skills, because enabling it doesn't bring them back.
    await activate({});
  }
  await packages.collectVersions(session, id);
}

async function isSignedIn(
  { programs, sessions, logger }: ManagerContext,
  session: ConnectorSession,
  pack: CliPackage,
  signal: AbortSignal,
): Promise<boolean> {
  try {
    await programs.assertCliStatus(session, pack, signal);
    return true;
  } catch (error) {
    sessions.assert(session, signal);
    const code = error instanceof ConnectorLifecycleError ? error.code : 'STATUS_CHECK_FAILED';
    logger.warn(`[connectors] 受管授权未恢复 id=${pack.manifest.id} code=${code}`);
    return false;
  }
}

/** Remembers that the user deleted a skill, so that no resync brings it back. */
export async function noteSkillUninstalled({ sessions, legacy }: ManagerContext, name: string): Promise<void> {
  await legacy.noteSkillUninstalled(name);
  if (!sessions.hasUser) return;
  const session = sessions.enter();
  for (const id of readRegistry(session).keys()) {
    if (!name.startsWith(`connector-${id}-`)) continue;
    await sessions.updateEntry(session, id, ({ removedSkills }) => ({
      removedSkills: [...new Set([...removedSkills, name])],
    }));
  }
}
