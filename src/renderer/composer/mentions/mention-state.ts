import type { SkillRecord } from '#shared/skills/skills';
import { skillDisplayOf } from '../../market/market-snapshot.ts';
import { isSameMentionToken, type MentionToken } from './mention-token.ts';

interface MentionMenu {
  kind: 'file' | 'skill';
  query: string;
  /** Absent if the menu was opened from the add menu. */
  token?: MentionToken;
}

export interface MentionState {
  menu?: MentionMenu;
  /** A token whose menu stays closed, because the user dismissed it or because no skill matches. */
  silence?: { token: MentionToken; mode: 'dismissed' | 'empty' };
}

export const NO_MENTION: MentionState = {};

interface CaretUpdate {
  token: MentionToken | undefined;
  /** The input inserted something. */
  typing: boolean;
  /** The invocable skills. Empty while they load, or if loading failed. */
  skills: SkillRecord[];
}

export function followCaret({ menu, silence }: MentionState, { token, typing, skills }: CaretUpdate): MentionState {
  if (!token) return NO_MENTION;
  const kind = token.trigger === '@' ? 'file' : 'skill';
  const hasMatches = kind === 'file' || !token.query || getInvocableSkills(skills, token.query).length > 0;
  if (isSameMentionToken(silence?.token, token) && (silence?.mode === 'dismissed' || !hasMatches)) return { silence };

  // Typed on or inserted as a whole without a match, the text is probably a path.
  const isPath = isSameMentionToken(menu?.token, token)
    ? typing && token.query.length > menu!.query.length && skills.length > 0
    : typing;
  if (isPath && !hasMatches) return { silence: { token, mode: 'empty' } };
  return { menu: { kind, query: token.query, token } };
}

export function dismissMention({ menu, silence }: MentionState): MentionState {
  return { silence: menu?.token ? { token: menu.token, mode: 'dismissed' } : silence };
}

export function getInvocableSkills(skills: SkillRecord[], query = ''): SkillRecord[] {
  const wanted = query.trim().toLocaleLowerCase();
  return skills
    .filter(({ enabled, ready, userInvocable, commandVisible }) => enabled && ready && userInvocable && commandVisible)
    .filter(({ name, description }) =>
      `${name}\n${skillDisplayOf(name)}\n${description}`.toLocaleLowerCase().includes(wanted),
    )
    .toSorted((a, b) => a.name.localeCompare(b.name));
}
