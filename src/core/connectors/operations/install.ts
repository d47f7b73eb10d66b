/*
 * Moves a packaged connector from one version to another: forward on install, back on rollback, or
 * just a comparison when checking for an update. Install and rollback follow the same path inside
 * the gate: load the target package, compare it with the registry entry and the package in use,
 * ask a CLI program for its sign-in status where one matters, then commit through
 * `commitActivation`. The checks come before the commit, so a refusal ends the operation while the
 * old entry is still the active one. The update check shares the two compatibility assertions but
 * commits nothing.
 */
import { relative } from 'node:path';
import type { ConnectorInstallOptions, ConnectorState } from '#shared/connectors/connectors';
import { commitActivation } from '../activation/activation.ts';
import { refuse } from '../errors.ts';
import type { ManagerContext } from '../manager/context.ts';
import { type ConnectorSession, packageDirectory, packagesRoot } from '../manager/layout.ts';
import { type ConnectorRegistryEntry, hasSignIn, readRegistry, stateOf, versionOf } from '../manager/registry.ts';
import { type ConnectorPackageDescriptor, isCliPackage } from '../package/read.ts';

type Descriptor = ConnectorPackageDescriptor;

export function install(
  context: ManagerContext,
  id: string,
  options?: ConnectorInstallOptions,
): Promise<ConnectorState> {
  const { gate, sessions, packages, programs, commands, drivers, legacy } = context;
  return gate.operation(id, async (session, signal) => {
    const pack = await packages.prepareIn(session, id, signal);
    if (!pack) return legacy.install(id, options);
    await commands.ensureBroker(session);
    sessions.assert(session, signal);

    const old = await packages.described(session, id, signal);
    // If the old version can't even be described, nothing shows that the sign-in was given to the same service.
    const withKnownSignIn = (entry: ConnectorRegistryEntry | undefined) =>
      entry && { ...entry, bound: entry.bound && old !== undefined };
    // Clearing `bound` here makes both assertions below pass, since they only act on bound
    // entries. The price is a new sign-in: a bound entry whose old package is undefined ends up
    // with `bound: false` and health "auth-required" if the new manifest needs a login.
    const previous = withKnownSignIn(readRegistry(session).get(id));
    assertSameProfileSchema(previous, pack);
    assertAuthorizationCompatible(previous, old, pack);
    // Asks the new version's program, not the old one's, whether it still finds the sign-in.
    // Reinstalling from the same directory skips this, because the program is the same.
    if (previous && hasSignIn(previous) && old?.directory !== pack.directory && isCliPackage(pack)) {
      await programs.assertCliStatus(session, pack, signal);
    }
    await commands.writeShim(session, id);
    // The new entry is computed in a callback from the entry that `commitActivation` passes in,
    // not from `previous`, which was read before the status check and may be stale by now.
    const entry = await commitActivation(sessions, session, {
      pack,
      old,
      signal,
      entry: (current) => installedEntry(session, pack, withKnownSignIn(current)),
    });
    await drivers.retire(id, pack.digest);
    commands.writeCliNames(session);
    await packages.collectVersions(session, id);
    return stateOf(id, entry);
  });
}

/**
 * Builds the entry for a fresh activation. Without a login (`auth.mode` "none") it is bound at
 * once, with health "unknown" on a first install; otherwise `bound` carries over from the current
 * entry. It also enables a disabled connector and forgets which skills the user removed. Going
 * from 1.0 to 1.1 records 1.0 as `previous`; installing 1.1 again keeps 1.0 there, so a repeated
 * install doesn't lose the way back.
 */
function installedEntry(
  session: ConnectorSession,
  { manifest, directory, digest }: Descriptor,
  current: ConnectorRegistryEntry | undefined,
): ConnectorRegistryEntry {
  const { version, auth } = manifest;
  const needsLogin = auth.mode !== 'none';
  return {
    directory: relative(packagesRoot(session), directory),
    version,
    digest,
    bound: !needsLogin || Boolean(current?.bound),
    disabled: false,
    profileSchema: auth.profileSchema,
    // What was wrong with a connector that isn't signed in was its installation.
    health: current?.bound ? current.health : needsLogin ? 'auth-required' : 'unknown',
    removedSkills: [],
    previous: current && current.version !== version ? versionOf(current) : current?.previous,
  };
}

/** Gets and verifies the directory's version. The next install activates it. */
export function checkUpdate({ gate, packages }: ManagerContext, id: string): Promise<ConnectorState> {
  const check = async (session: ConnectorSession, signal: AbortSignal): Promise<ConnectorState> => {
    const pack = await packages.newest(session, id, signal);
    const entry = readRegistry(session).get(id);
    if (!pack || !entry) refuse('连接器尚未以标准包安装');
    const { version } = pack.manifest;
    if (version === entry.previous?.version) {
      // The user has gone back from it, so the next install keeps the version that they chose.
      packages.prepared.delete(id);
      return stateOf(id, entry);
    }
    // Both assertions run before the equal-version return, so a package with the same version
    // number but another profile schema is still refused for a bound connector.
    assertSameProfileSchema(entry, pack);
    assertAuthorizationCompatible(entry, await packages.active(session, id, signal), pack);
    if (version === entry.version) return { ...stateOf(id, entry), warning: '当前已是最新版本' };
    const warning = `新版本 ${version} 已校验，可重新连接以完成更新`;
    return { ...stateOf(id, entry), newVersion: version, warning };
  };
  return gate.operation(id, check, 'check');
}

/** Swaps the active version with the one before it. */
export function rollback(context: ManagerContext, id: string): Promise<ConnectorState> {
  const { gate, sessions, packages, programs, commands, drivers } = context;
  return gate.operation(id, async (session, signal) => {
    const before = readRegistry(session).get(id);
    const target = before?.previous ?? refuse('没有可回退的连接器版本');
    // Stricter than an install: the schemas must match even if the connector isn't bound, because
    // the entry's other fields are carried over unchanged.
    if (before?.profileSchema !== target.profileSchema) refuse('连接器授权配置不兼容，无法回退');
    const old = await packages.active(session, id, signal);
    const pack = await packages.read(session, id, packageDirectory(session, target.directory), signal);
    assertAuthorizationCompatible(before, old, pack);
    if (hasSignIn(before) && isCliPackage(pack)) await programs.assertCliStatus(session, pack, signal);
    // The two versions trade places. With 2.0 active and 1.0 as `previous`, the new entry has 1.0
    // active and 2.0 as `previous`, so a second rollback returns to 2.0. Fields outside the
    // version, such as `bound` and `disabled`, come from the current entry.
    const entry = await commitActivation(sessions, session, {
      pack,
      old,
      signal,
      entry: (current = before) => ({ ...current, ...versionOf(target), previous: versionOf(current) }),
    });
    sessions.assert(session);
    // Set only after the commit and a new session check, so a failed rollback leaves the prepared
    // package as it was.
    packages.prepared.set(id, pack);
    await drivers.retire(id, pack.digest);
    commands.writeCliNames(session);
    return stateOf(id, entry);
  });
}

/**
 * An unbound entry passes with any schema, since it has no sign-in that the new schema could fail
 * to read.
 */
function assertSameProfileSchema(entry: ConnectorRegistryEntry | undefined, { manifest }: Descriptor): void {
  if (entry?.bound && entry.profileSchema !== manifest.auth.profileSchema) {
    refuse('连接器授权配置版本改变，请先解绑后更新');
  }
}

/** The user's credentials must not go to another service than the one they were given for. */
function assertAuthorizationCompatible(
  entry: ConnectorRegistryEntry | undefined,
  old: Descriptor | undefined,
  next: Descriptor,
): void {
  if (!entry?.bound || !old || old.directory === next.directory) return;
  // For an MCP package the whole config counts, so another URL or a changed scope is a different
  // service. For a CLI package the third item is `false`, so a new runtime or new arguments pass
  // as long as kind and `auth.mode` stay the same.
  const serviceOf = ({ manifest: { kind, auth }, config }: Descriptor) =>
    JSON.stringify([kind, auth.mode, kind === 'mcp' && config]);
  if (serviceOf(old) !== serviceOf(next)) refuse('连接器服务或授权配置改变，请先解绑后更新');
}
