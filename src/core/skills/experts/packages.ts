/*
 * Looks up expert packages in the workspace's installed and cache folders and reads their
 * manifests, team members and avatars. Ids and paths come from outside or from the manifests, so
 * they are checked as text before they become part of a path. Missing or damaged files turn into
 * undefined, an empty result or a default, and the callers need no error handling.
 */
import { readFile, realpath, stat } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
import { AGENT_EXPERTS_CACHE_DIR, AGENT_EXPERTS_DIR } from '#shared/agent/agent-files';
import { type Fields, fieldsOf, isFields, textOf } from '#shared/lib/fields';
import type { TeamRosterMember } from '#shared/skills/experts';
import { exists, readJson, visibleFolders } from '../folders.ts';

/** Reads the expert packages that the agent has unpacked. Nothing here rejects. */

const PLACES = new Map([
  ['local', AGENT_EXPERTS_DIR],
  ['cache', AGENT_EXPERTS_CACHE_DIR],
]);
const MANIFEST = 'manifest.json';
const MAX_AVATAR_BYTES = 2 * 1024 * 1024;
/**
 * The extension alone decides whether a file may be an avatar and which type its data URL names.
 * The keys are lower case, so the extension must be lowered before the lookup.
 */
const AVATAR_MIME = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.svg', 'image/svg+xml'],
]);

/** For the ids of experts and of team members, which are folder names. */
function isSafeId(id: string): boolean {
  // Allows 1 to 100 characters. The first must be a letter or a digit, which rules out "." and
  // hidden folders, and "a..b" is refused as well.
  return /^[A-Za-z0-9][A-Za-z0-9._-]{0,99}$/.test(id) && !id.includes('..');
}

export async function readLocalExpertAvatarDataUrl(
  workspaceDir: string,
  expertId: string,
  avatarPath: string,
  source = 'local',
): Promise<string | undefined> {
  const place = PLACES.get(source);
  const id = expertId.trim();
  const path = avatarPath.trim().replaceAll('\\', '/');
  const mime = AVATAR_MIME.get(extname(path).toLowerCase());
  // Splitting shows the bad parts: "/a/ok.PNG" begins with an empty part, and "a//ok.PNG" has one
  // in the middle. Drive letters and null characters are refused too.
  const isRelative = !/^[a-z]:|\0/i.test(path) && path.split('/').every((part) => part !== '' && part !== '..');
  if (!place || !isSafeId(id) || !mime || !isRelative || path.length > 1024) return undefined;
  try {
    // The text checks can't see symbolic links, so the real paths are compared as well. A path
    // that doesn't exist rejects and ends in the catch below.
    const [root, folder, file] = await Promise.all([
      realpath(join(workspaceDir, place)),
      realpath(join(workspaceDir, place, id)),
      realpath(join(workspaceDir, place, id, path)),
    ]);
    // The separator matters: without it, a file in "e2" would count as inside "e". The folder is
    // checked against the root because it may itself be a link.
    if (!folder.startsWith(root + sep) || !file.startsWith(folder + sep)) return undefined;
    const found = await stat(file);
    if (!found.isFile() || found.size > MAX_AVATAR_BYTES) return undefined;
    const bytes = await readFile(file);
    // The size is checked again, because the file may have grown since `stat`.
    return bytes.length > MAX_AVATAR_BYTES ? undefined : `data:${mime};base64,${bytes.toString('base64')}`;
  } catch {
    return undefined;
  }
}

export async function readTeamMemberRoster(packageDir: string): Promise<TeamRosterMember[]> {
  return (await readMembers(packageDir)).map(({ avatar: _, ...member }) => member);
}

/** Finds a package among the installed ones, and else in the cache. */
export async function findPackage(
  workspaceDir: string,
  id: string,
): Promise<{ dir: string; source: string } | undefined> {
  // An unsafe id loops over nothing and so never reaches the disk. The order of `PLACES` puts
  // installed packages before cached ones, and a folder without a manifest doesn't count.
  for (const [source, place] of isSafeId(id) ? PLACES : []) {
    const dir = join(workspaceDir, place, id);
    if (await exists(join(dir, MANIFEST))) return { dir, source };
  }
  return undefined;
}

export async function readMemberAvatars(workspaceDir: string, teamId: string): Promise<Record<string, string>> {
  const team = await findPackage(workspaceDir, teamId);
  const avatars: Record<string, string> = {};
  if (!team) return avatars;
  for (const { id, avatar } of await readMembers(team.dir)) {
    // A URL is passed on as it is, and a path becomes a data URL. `team.source` makes sure that
    // the file is read from the place where the team was found.
    const url =
      !avatar || isImageUrl(avatar)
        ? avatar
        : await readLocalExpertAvatarDataUrl(workspaceDir, teamId, avatar, team.source);
    // A member whose avatar is missing or refused gets no key at all.
    if (url) avatars[id] = url;
  }
  return avatars;
}

/** Describes the installed packages in the form of the repository's summaries. What a package leaves out is undefined. */
export async function readInstalledExperts(workspaceDir: string): Promise<Fields[]> {
  const root = join(workspaceDir, AGENT_EXPERTS_DIR);
  const rows = (await visibleFolders(root)).filter(isSafeId).map(async (id) => {
    const manifest = await readJson(join(root, id, MANIFEST));
    if (!isFields(manifest)) return [];
    const card = cardOf(manifest);
    const members = await readMembers(join(root, id));
    // Undefined values are intended: the merge with the catalog fills them. An empty manifest
    // leaves even `type` open, while one with valid members and no type counts as a team.
    return {
      id,
      source: 'local',
      type: manifest.type ?? (members.length > 0 ? 'team' : undefined),
      name: card.name ?? manifest.name,
      description: card.description ?? manifest.description,
      tags: manifest.tags,
      metadata: { avatar: card.avatar, ...fieldsOf(manifest.metadata) },
      members,
    };
  });
  return (await Promise.all(rows)).flat();
}

/** The lead comes first. `avatar` is an image URL or a path inside the package. */
async function readMembers(packageDir: string): Promise<(TeamRosterMember & { avatar?: string })[]> {
  const { agents } = fieldsOf(await readJson(join(packageDir, MANIFEST)));
  const ids = (Array.isArray(agents) ? agents : []).map((id) => textOf(id) ?? '').filter(isSafeId);
  // The sort is stable, so the others keep the manifest's order: "m", "leader", "n" becomes
  // "leader", "m", "n".
  ids.sort((a, b) => Number(b === 'leader') - Number(a === 'leader'));
  return Promise.all(
    ids.map(async (id) => {
      const manifest = fieldsOf(await readJson(join(packageDir, 'agents', id, MANIFEST)));
      const card = cardOf(manifest);
      const avatar = textOf(card.avatar) ?? textOf(manifest.avatar);
      // A member without a readable manifest is still listed, under its id. A path is given
      // relative to the team's package, so "a.png" of "m" becomes "agents/m/a.png".
      return {
        id,
        name: textOf(card.name) ?? id,
        description: textOf(card.description) ?? '',
        role: id === 'leader' ? 'lead' : 'member',
        avatar: !avatar || isImageUrl(avatar) ? avatar : `agents/${id}/${avatar}`,
      };
    }),
  );
}

/**
 * Some manifests keep the description in a card and others at the top level. Falling back to the
 * manifest lets callers read both alike.
 */
function cardOf(manifest: Fields): Fields {
  return isFields(manifest.agentCard) ? manifest.agentCard : manifest;
}

function isImageUrl(avatar: string): boolean {
  return /^(?:https?:\/\/|data:image\/)/i.test(avatar);
}
