/*
 * Answers which connectors exist and what state each is in. Both lists start from built-in rows in
 * a map keyed by id and lay the installed packages over them, so a package replaces the built-in
 * row in its place and an unknown id goes to the end. One package that fails to load doesn't fail
 * the list.
 */
import { CONNECTOR_CATALOG } from '#shared/connectors/catalog';
import type { ConnectorDefinition, ConnectorState } from '#shared/connectors/connectors';
import { connectorIsPublic } from '#shared/connectors/ids';
import { refuse } from '../errors.ts';
import type { ManagerContext } from '../manager/context.ts';
import type { ConnectorSession } from '../manager/layout.ts';
import { readRegistry, stateOf } from '../manager/registry.ts';
import { manifestToConnectorDef } from '../package/manifest.ts';

/** The built-in connectors, with each installed package in place of the row of its id. */
export async function definitions(context: ManagerContext): Promise<ConnectorDefinition[]> {
  // Each row is copied, so changing a returned definition's own fields doesn't alter the shared
  // catalog.
  const rows = new Map(CONNECTOR_CATALOG.map((row) => [row.id, { ...row }]));
  const installed = context.sessions.hasUser ? await readInstalled(context, context.sessions.enter()) : [];
  for (const { id, pack } of installed) {
    if (pack) rows.set(id, { ...manifestToConnectorDef(pack.manifest), installationSource: 'package' });
  }
  return [...rows.values()];
}

export async function list(context: ManagerContext): Promise<ConnectorState[]> {
  const { sessions, legacy, secrets } = context;
  const session = sessions.hasUser ? sessions.enter() : undefined;
  const legacyStates = await legacy.list();
  // The user signed in while the legacy list was loading, so its rows may not belong to the new
  // session. With still no user, the legacy rows are the whole answer.
  if (!session) return sessions.hasUser ? refuse('连接器列表查询期间登录会话已改变') : legacyStates;
  sessions.assert(session);
  const rows = new Map(legacyStates.map((row) => [row.id, row]));
  for (const { id, entry, pack } of await readInstalled(context, session)) {
    // Only the listed state is changed for a missing `pack`; the registry entry keeps its `bound`
    // and health.
    const state = stateOf(id, pack ? entry : { ...entry, bound: false, health: 'error' });
    // The service has refused the sign-in, which leaves secrets. An unbind deletes them.
    const isRefused = !state.bound && state.health === 'auth-required' && secrets.has(session, id);
    rows.set(id, { ...state, needsNewSignIn: state.needsNewSignIn || isRefused });
  }
  return [...rows.values()];
}

/** An entry has no `pack` if its connector is not public or its package doesn't verify. */
async function readInstalled({ sessions, packages }: ManagerContext, session: ConnectorSession) {
  const installed = await Promise.all(
    [...readRegistry(session)].map(async ([id, entry]) => ({
      id,
      entry,
      pack: connectorIsPublic(id) ? await packages.descriptor(session, id, entry).catch(() => undefined) : undefined,
    })),
  );
  sessions.assert(session);
  return installed;
}
