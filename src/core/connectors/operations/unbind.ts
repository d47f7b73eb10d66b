import { removePath } from '#core/base';
import type { ConnectorState } from '#shared/connectors/connectors';
import { validConnectorId } from '#shared/connectors/ids';
import { removeSkills } from '../activation/activation.ts';
import { refuse } from '../errors.ts';
import type { ManagerContext } from '../manager/context.ts';
import { assertPublic } from '../manager/gate.ts';
import { type ConnectorSession, profileDir } from '../manager/layout.ts';
import { isCloudPackageRequiredConnectorId } from '../manager/packages.ts';
import { stateOf } from '../manager/registry.ts';
import { isCliPackage } from '../package/read.ts';

const LOGOUT_TIMEOUT_MS = 10_000;
const NOT_SIGNED_OUT = '已断开，但厂商没有确认退出登录。需要时请到厂商的网站撤销授权。';

/** Deletes the connector's secrets and skills. Its version stays installed. */
export async function unbind(context: ManagerContext, id: string): Promise<ConnectorState> {
  const { gate, sessions, commands, legacy } = context;
  if (!validConnectorId(id)) refuse('连接器 id 无效');
  const session = sessions.enter();
  return gate.track(session, id, 'unbind', async (signal) => {
    await gate.cancel(id);
    const entry = await sessions.updateEntry(session, id, () => ({
      bound: false,
      disabled: false,
      health: 'auth-required',
    }));
    if (!entry)
      return isCloudPackageRequiredConnectorId(id) ? { id, installed: false, bound: false } : legacy.unbind(id);

    let hasLoggedOut: boolean;
    try {
      hasLoggedOut = await removeSkillsAndLogOut(context, session, id, signal);
    } finally {
      // Even if the user signs out meanwhile: the connector is no longer listed as connected, so they can't unbind it
      // again, and the next sign-in would connect it with what is left.
      await removePath(profileDir(session, id));
    }
    commands.writeCliNames(session);
    return { ...stateOf(id, entry), ...(!hasLoggedOut && { warning: NOT_SIGNED_OUT }) };
  });
}

/** Resolves to false if the vendor's program may have to sign out and hasn't. */
async function removeSkillsAndLogOut(
  { sessions, packages, programs, drivers }: ManagerContext,
  session: ConnectorSession,
  id: string,
  signal: AbortSignal,
): Promise<boolean> {
  await drivers.revoke(id);
  const described = await packages.described(session, id).catch(() => undefined);
  sessions.assert(session);
  if (described) {
    await removeSkills(session, described);
    await sessions.updateEntry(session, id, () => ({ removedSkills: described.manifest.skills }));
  }
  if (!described) return false;
  const logout = isCliPackage(described) && described.config.lifecycle.logout;
  if (!logout) return true;
  // The program of a package that was changed on disk is not run.
  const pack = await packages.active(session, id).catch(() => undefined);
  if (!pack || !isCliPackage(pack)) return false;
  const call = { signal, timeoutMs: LOGOUT_TIMEOUT_MS };
  const result = await programs.cli(session, pack, logout, call).catch(() => undefined);
  return result?.exitCode === 0;
}

export async function setEnabled(context: ManagerContext, id: string, enabled: boolean): Promise<ConnectorState> {
  const { gate, sessions, commands, legacy } = context;
  assertPublic(id);
  if (typeof enabled !== 'boolean') refuse('连接器开关无效');
  const session = sessions.enter();
  if (!enabled) await gate.cancel(id);
  const entry = await sessions.updateEntry(session, id, ({ bound }) =>
    bound ? { disabled: !enabled } : refuse('连接器尚未授权'),
  );
  if (!entry)
    return isCloudPackageRequiredConnectorId(id) ? refuse('连接器尚未安装云侧包') : legacy.setEnabled(id, enabled);
  commands.writeCliNames(session);
  return stateOf(id, entry);
}
