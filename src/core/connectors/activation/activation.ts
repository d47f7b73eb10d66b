/*
 * Switches a connector's skill folders and its registry entry from one state to another as a unit.
 * New copies are first staged under temporary names in the skills folder, then the journal is
 * written, then folders are renamed into place, and only then is the entry committed. The commit
 * decides the outcome: before it, a failure puts the old folders back, and after it the backups
 * are deleted. The owner marker in a folder decides throughout whether the connector may touch it.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { cp, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { removePath } from '#core/base';
import { resolveDovrinSkillsDir } from '#core/skills';
import { refuse } from '../errors.ts';
import { type ConnectorSession, journalDir } from '../manager/layout.ts';
import { type ConnectorRegistryEntry, readRegistry } from '../manager/registry.ts';
import type { Sessions } from '../manager/sessions.ts';
import { lstatIfPresent } from '../package/files.ts';
import type { ConnectorPackageDescriptor } from '../package/read.ts';
import { atomicJson, renameDirectory } from '../store/durable.ts';
import { ConnectorActivationJournal, type SkillChange } from './journal.ts';
import { OWNER_MARKER_FILE, readOwnerMarker } from './owner-marker.ts';

export interface Activation {
  pack: ConnectorPackageDescriptor;
  /** Its skills are removed unless the new entry calls for them. */
  old?: ConnectorPackageDescriptor;
  /** Builds the new entry from the one that the registry holds when the activation starts. */
  entry(current: ConnectorRegistryEntry | undefined): ConnectorRegistryEntry;
  /**
   * Checked together with the session before the journal is written, before each change and before
   * the commit. After the commit it no longer has an effect.
   */
  signal: AbortSignal;
}

/**
 * An unbound or disabled entry calls for no skills, so activating one takes the connector's
 * folders away.
 */
function desiredSkills({ manifest }: ConnectorPackageDescriptor, entry: ConnectorRegistryEntry): string[] {
  return entry.bound && !entry.disabled ? manifest.skills.filter((name) => !entry.removedSkills.includes(name)) : [];
}

/** Writes a connector's registry entry and makes the skills folder match it. A crash leaves both old or both new. */
export function commitActivation(
  sessions: Sessions,
  session: ConnectorSession,
  activation: Activation,
): Promise<ConnectorRegistryEntry> {
  const { pack, old, signal } = activation;
  const { id, version } = pack.manifest;
  const skillsDir = resolveDovrinSkillsDir(session.root);
  const at = (name: string) => join(skillsDir, name);
  const journal = new ConnectorActivationJournal(journalDir(session), skillsDir);
  const changes: SkillChange[] = [];
  // Changes whose old folder, if any, has been moved aside. An undo touches the destinations of
  // these alone.
  const applied = new Set<SkillChange>();

  async function stage(name: string, isDesired: boolean): Promise<void> {
    const exists = (await lstatIfPresent(at(name))) !== undefined;
    // A folder without a readable marker has no id and so counts as someone else's. It is an error
    // if the skill needs the name, and otherwise it is left as it is.
    if (exists && readOwnerMarker(at(name)).id !== id) {
      if (isDesired) refuse(`连接器技能目录与已有技能冲突: ${name}`);
      return;
    }
    const staged = isDesired ? `.connector-stage-${randomUUID()}` : undefined;
    // Recorded before the copy starts, so that a copy that fails halfway is still removed by the
    // clean-up.
    changes.push({ name, staged, backup: exists ? `.connector-backup-${randomUUID()}` : undefined });
    if (!staged) return;
    await cp(join(pack.directory, 'skills', name), at(staged), { recursive: true });
    // Written after the copy, so it replaces a marker that the package might bring along.
    atomicJson(join(at(staged), OWNER_MARKER_FILE), { id, version });
  }

  async function apply(change: SkillChange): Promise<void> {
    sessions.assert(session, signal);
    if (change.backup) await renameDirectory(at(change.name), at(change.backup));
    // Must stand between the two renames. If the second one fails, the undo then knows that the
    // backup has to go back, and if the first one fails, the untouched folder is not removed.
    applied.add(change);
    if (change.staged) await renameDirectory(at(change.staged), at(change.name));
  }

  async function cleanUp(change: SkillChange, isCommitted: boolean): Promise<void> {
    const { name, staged, backup } = change;
    if (!isCommitted && applied.has(change)) {
      await removePath(at(name));
      if (backup && existsSync(at(backup))) await renameDirectory(at(backup), at(name));
    }
    if (staged) await removePath(at(staged));
    if (isCommitted && backup) await removePath(at(backup));
  }

  return sessions.transaction(session, id, async (commit) => {
    // Read inside the transaction, so the new entry builds on what the registry holds now.
    const entry = activation.entry(readRegistry(session).get(id));
    const desired = desiredSkills(pack, entry);
    let isCommitted = false;
    try {
      await mkdir(skillsDir, { recursive: true });
      // The set handles a skill of both versions once, as the journal refuses repeated names. With
      // stays and arrives desired, and stays and leaves in the old version, the order is stays,
      // arrives, leaves.
      for (const name of new Set([...desired, ...(old?.manifest.skills ?? [])]))
        await stage(name, desired.includes(name));
      sessions.assert(session, signal);
      // Staging is finished and no folder has moved yet, so from here on recovery can find each
      // copy and backup by name.
      journal.begin(id, entry, changes);
      for (const change of changes) await apply(change);
      sessions.assert(session, signal);
      // Recovery compares the registry entry with the journal's: equal means complete the change,
      // different means undo it.
      commit(entry);
      isCommitted = true;
      return entry;
    } finally {
      for (const change of changes.toReversed()) await cleanUp(change, isCommitted);
      // Comes last, since a clean-up that throws or is cut short leaves the journal for recovery
      // to finish.
      journal.finish(id);
    }
  });
}

/** Whether the skills folder already holds exactly what the entry calls for. */
export function areSkillsInPlace(
  { root }: ConnectorSession,
  pack: ConnectorPackageDescriptor,
  entry: ConnectorRegistryEntry,
): boolean {
  const desired = desiredSkills(pack, entry);
  return pack.manifest.skills.every((name) => {
    const folder = join(resolveDovrinSkillsDir(root), name);
    const { id, version } = readOwnerMarker(folder);
    // A skill that isn't wanted may still have a folder of that name, as long as it isn't this
    // connector's.
    if (!desired.includes(name)) return id !== pack.manifest.id;
    return id === pack.manifest.id && version === pack.manifest.version && existsSync(join(folder, 'SKILL.md'));
  });
}

/** Leaves alone the folders that aren't the connector's own. */
export async function removeSkills(
  { root }: ConnectorSession,
  { manifest }: ConnectorPackageDescriptor,
): Promise<void> {
  for (const name of manifest.skills) {
    const folder = join(resolveDovrinSkillsDir(root), name);
    if (readOwnerMarker(folder).id === manifest.id) await removePath(folder);
  }
}
