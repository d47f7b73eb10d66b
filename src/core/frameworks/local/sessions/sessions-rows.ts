import { INTERNAL_SESSION_PREFIX } from '#shared/agent/protocol';
import type { Conversation, DevuMode } from '#shared/chat/chat';
import { sanitizeDisplayTitle } from '#shared/chat/titles';
import { restoreVisibleUserText } from '#shared/chat/user-context';
import { textOf } from '#shared/lib/fields';
import { toMillis } from '../records/records.ts';

const STRING_FIELDS = [
  'title',
  'label',
  'last_message_text',
  'devu_mode',
  'project_dir',
  'cron_id',
  'channel_id',
  'expert_id',
  'expert_type',
  'was_expert_type',
  'last_expert_id',
  'team_name',
] as const;
const TIME_FIELDS = ['created_at', 'updated_at', 'last_message_at', 'last_user_message_at'] as const;

/** The agent's metadata for a session (a conversation), from its list or from disk. */
export type AgentSessionRow = { session_id: string } & { [K in (typeof STRING_FIELDS)[number]]?: string } & {
  [K in (typeof TIME_FIELDS)[number]]?: number | string;
};

const PREVIEW_LENGTH = 100;

/** Matches the agent's internal folders, such as those of sessions that are being deleted. */
export function isInternalDovrinSessionId(id: string): boolean {
  return id.startsWith(INTERNAL_SESSION_PREFIX);
}

/** Keeps the known fields that have the right type. Returns undefined for a missing or internal id. */
export function rowFromMetadata(fallbackId: string, metadata: Record<string, unknown>): AgentSessionRow | undefined {
  const id = textOf(metadata.session_id) ?? fallbackId;
  if (!id || isInternalDovrinSessionId(id)) return undefined;
  const known = [
    ...STRING_FIELDS.filter((field) => typeof metadata[field] === 'string'),
    ...TIME_FIELDS.filter((field) => toMillis(metadata[field]) !== undefined),
  ];
  return { session_id: id, ...Object.fromEntries(known.map((field) => [field, metadata[field]])) };
}

export function mapSessionRow(row: AgentSessionRow): Conversation {
  const title = restoreVisibleUserText(row.title || row.label || '').trim();
  const lastText = restoreVisibleUserText(row.last_message_text ?? '').trim();
  const createdAt = toMillis(row.created_at) ?? 0;
  const changes = [row.last_message_at, row.last_user_message_at, row.updated_at].map((time) => toMillis(time) ?? 0);
  const isTeam = row.expert_type === 'team';
  return {
    id: row.session_id,
    externalKey: row.session_id,
    title: sanitizeDisplayTitle(title || lastText || row.session_id),
    ...(!title && { isUntitled: true }),
    ...(lastText && { preview: lastText.slice(0, PREVIEW_LENGTH) }),
    createdAt,
    updatedAt: Math.max(createdAt, ...changes),
    devuMode: normalizeDevuMode(row.devu_mode),
    ...(row.expert_id && { expertId: row.expert_id, expertType: isTeam ? 'team' : 'agent' }),
    ...((isTeam || row.was_expert_type === 'team') && { wasTeam: true }),
    ...(row.last_expert_id && { lastExpertId: row.last_expert_id }),
    ...(row.team_name && { teamName: row.team_name }),
    ...(row.cron_id?.trim() && { isScheduled: true }),
  };
}

function normalizeDevuMode(mode: string | undefined): DevuMode {
  return mode === 'code' || mode === 'design' ? mode : 'devu';
}
