/*
 * Sends expert and team requests to the agent and maps the loosely typed replies to shared types.
 * AgentExperts keeps no state but the three functions it is given. Loading and unloading report
 * the conversation's new expert type through the change callback before they return. Team replies
 * go through the mappers in team.ts, and the snapshot is then corrected for an agent that is no
 * longer at work. The row and avatar mappers are exported and work without an agent.
 */
import { TEAM_STATUS_METHOD } from '#shared/agent/protocol';
import { type Fields, fieldsOf, idOf, itemsOf, textOf, textsOf } from '#shared/lib/fields';
import type {
  ExpertAvatar,
  ExpertInstallResult,
  ExpertLoadResult,
  ExpertMember,
  ExpertRecord,
  ExpertType,
  ExpertUnloadResult,
  TeamEvent,
  TeamSnapshot,
} from '#shared/skills/experts';
import type { ExpertsFacet } from '../../contract.ts';
import type { AgentRequest } from '../link/client.ts';
import { toMillis } from '../records/records.ts';
import { mapTeamPayloadToEvent, mapTeamSnapshot } from './team.ts';

/** Receives the type of the expert that the conversation has now, if it has one. */
type OnExpertChange = (conversationId: string, type?: ExpertType) => Promise<void>;

/** Manages the experts the agent can act as and the teams it can lead. */
export class AgentExperts implements ExpertsFacet {
  readonly #request: AgentRequest;
  readonly #onChange: OnExpertChange;
  readonly #isAtWork: (conversationId: string) => boolean;

  /** `isAtWork` tells whether the agent may be working in a conversation. */
  constructor(request: AgentRequest, isAtWork: (conversationId: string) => boolean, onChange: OnExpertChange) {
    this.#request = request;
    this.#isAtWork = isAtWork;
    this.#onChange = onChange;
  }

  async install(expertId: string): Promise<ExpertInstallResult> {
    return installResult(await this.#request('expert.install', { expert_id: expertId }));
  }

  /**
   * If the request fails, the rejection leaves before the change callback runs, so a failed load
   * isn't reported as a change.
   */
  async load(conversationId: string, expertId: string, expertType?: ExpertType): Promise<ExpertLoadResult> {
    const reply = await this.#request('expert.load', { session_id: conversationId, expert_id: expertId });
    const teamName = textOf(reply.team_name);
    // The default applies when the reply has no type, because typeOf then returns an object
    // without the key. A type in the reply takes precedence over the caller's.
    const { type = expertType } = typeOf(reply);
    await this.#onChange(conversationId, type);
    // Both helpers spread the type from the reply. The `type` entry after them matters when the
    // reply had none and the caller's type fills in.
    return {
      ...installResult(reply),
      ...unloadResult(reply),
      ...(type && { type }),
      ...(teamName && { teamName }),
      pending: reply.pending === true,
    };
  }

  async unload(conversationId: string): Promise<ExpertUnloadResult> {
    const reply = await this.#request('expert.unload', { session_id: conversationId });
    // Leaving out the type says that the conversation has no expert now.
    await this.#onChange(conversationId);
    return unloadResult(reply);
  }

  async getTeamSnapshot(conversationId: string): Promise<TeamSnapshot> {
    const team = mapTeamSnapshot(await this.#request(TEAM_STATUS_METHOD, { session_id: conversationId }));
    // Asked after the reply has arrived, so the answer fits the moment at which the statuses are
    // used.
    if (this.#isAtWork(conversationId)) return team;
    // The agent was killed, and its record ends while they were working.
    const members = team.members.map((member) =>
      member.status === 'busy' ? { ...member, status: 'offline' as const } : member,
    );
    return { ...team, members };
  }

  /**
   * Collects the pages in order. If one request fails, the call rejects and the events read so far
   * are lost.
   */
  async getTeamHistory(conversationId: string): Promise<TeamEvent[]> {
    const events: TeamEvent[] = [];
    for (let cursor = 0; ;) {
      const page = await this.#request('team.history.get', { session_id: conversationId, cursor });
      for (const { event_type, event, timestamp } of itemsOf(page.records)) {
        // Without a numeric timestamp this stays undefined, and the mapper's default then stamps
        // the event with the current time.
        const at = typeof timestamp === 'number' ? toMillis(timestamp) : undefined;
        const mapped = mapTeamPayloadToEvent(textOf(event_type), fieldsOf(event), conversationId, at);
        if (mapped) events.push(mapped);
      }
      // A cursor that isn't numeric becomes NaN. The negated comparison below is true for NaN and
      // stops the loop, which `next <= cursor` would not do.
      const next = Number(idOf(page.next_cursor));
      // Stop if the cursor doesn't advance, to avoid an infinite loop.
      if (page.has_more !== true || !(next > cursor)) return events;
      cursor = next;
    }
  }
}

export function mapExpertRow(row: Fields): ExpertRecord {
  const metadata = fieldsOf(row.metadata);
  const id = idOf(row.id) ?? '';
  const isLocal = row.source === 'local';
  const categoryId = idOf(metadata.categoryId);
  const unavailableReason = textOf(row.unavailable_reason);
  // Members have no source of their own, so the expert's decides whether their avatar paths are
  // usable. Members without an id are dropped.
  const members = itemsOf(row.members).flatMap((member) => mapMember(member, isLocal) ?? []);
  // Unclear values fall to a default: a type other than 'team' is an agent, a source other than
  // 'local' is 'repo', and only an explicit false makes an expert unavailable.
  return {
    id,
    type: row.type === 'team' ? 'team' : 'agent',
    displayName: textOf(row.name) ?? id,
    profession: textOf(metadata.profession) ?? '',
    description: textOf(row.description) ?? '',
    ...expertAvatar(textOf(row.avatar_url) ?? metadata.avatar, isLocal),
    ...(categoryId && { categoryId }),
    tags: textsOf(row.tags),
    quickPrompts: textsOf(metadata.quickPrompts),
    available: row.available !== false,
    ...(unavailableReason && { unavailableReason }),
    source: isLocal ? 'local' : 'repo',
    ...(members.length > 0 && { members }),
  };
}

function mapMember(row: Fields, isLocal: boolean): ExpertMember | undefined {
  const id = idOf(row.id);
  if (!id) return undefined;
  return {
    id,
    name: textOf(row.name) ?? id,
    description: textOf(row.description) ?? '',
    role: row.role === 'lead' ? 'lead' : 'member',
    ...expertAvatar(row.avatar, isLocal),
  };
}

/** A file path is only usable for a locally installed expert. */
export function expertAvatar(value: unknown, isLocal: boolean): ExpertAvatar {
  const avatar = textOf(value);
  if (!avatar) return {};
  if (/^(?:https?:\/\/|data:image\/)/i.test(avatar)) return { avatar };
  return isLocal ? { avatarPath: avatar } : {};
}

function installResult(reply: Fields): ExpertInstallResult {
  const expertId = idOf(reply.expert_id);
  return { ...(expertId && { expertId }), ...typeOf(reply), warnings: textsOf(reply.warnings) };
}

/**
 * A missing previous expert becomes an empty id here, while installResult leaves a missing id out.
 */
function unloadResult(reply: Fields): ExpertUnloadResult {
  const previousExpertId = idOf(reply.previous_expert_id) ?? '';
  return { ...typeOf(reply), applied: reply.applied === true, previousExpertId };
}

/**
 * Returns no key at all when the type is missing, so that a spread adds nothing and the default in
 * load can apply.
 */
function typeOf({ type }: Fields): { type?: ExpertType } {
  return textOf(type) ? { type: type === 'team' ? 'team' : 'agent' } : {};
}
