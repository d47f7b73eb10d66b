import type { DevuMode } from '../chat/chat.ts';

/**
 * Values that the app, the agent and its gateway must agree on, but that their protocol leaves open. They were chosen
 * here, and "docs/peers.md" tells how a wrong one shows. Where the agent's files are is in "agent-files.ts".
 */

/** Kinds of events and history records. Each of these is one piece of an answer. */
export const TEXT_EVENT = 'chat.delta';
export const REASONING_EVENT = 'chat.reasoning';
export const COMPACTION_EVENT = 'chat.compaction';
/** The kind of the record that ends a turn which the user has stopped. */
export const ABORTED_RECORD = 'chat.aborted';

/** The sources of cards that ask a question. Any other card is an approval. */
export const PROMPT_SOURCES = ['ask_user_interrupt', 'confirm_interrupt'];

/** The result of a tool call that was interrupted. */
export const CANCELLED_TOOL_RESULT = '[cancelled]';

/** Ids of internal sessions, such as those that are being deleted, begin with this. */
export const INTERNAL_SESSION_PREFIX = '.';

/** The turn parameter `mode` by the conversation's own mode. For a team it is "team". */
export const AGENT_MODES: Record<DevuMode, string> = { devu: 'agent', code: 'code', design: 'design' };

/** The request for a team's members and tasks. */
export const TEAM_STATUS_METHOD = 'team.status.get';

/** Member ids of the agent itself when it leads a team. They are hidden from the member list. */
export const RUNTIME_LEADER_MEMBER_IDS: ReadonlySet<string> = new Set(['leader']);

/** The `targets` of a job whose results come to this app. */
export const CRON_TARGET_WEB = 'web';
/** The `mode` of a job that runs as a turn of the agent. */
export const CRON_MODE_AGENT = 'agent';
/** The field that is true for the gateway's own jobs. */
export const OWN_JOB_FIELD = 'system';

/** The placeholders in the phone channel's settings, for which the gateway puts in what the secrets frame holds. */
export const DOVRIN_PELVO_SECRET_ENV = {
  ak: 'PELVO_CHANNEL_AK',
  sk: 'PELVO_CHANNEL_SK',
  agent_id: 'PELVO_CHANNEL_AGENT_ID',
  uid: 'PELVO_CHANNEL_UID',
  api_key: 'PELVO_CHANNEL_API_KEY',
};

/** The headers in which the channel presents its credential if it comes through the WebSocket and not the pipe. */
export const RELAY_CREDENTIAL_HEADERS = { agentId: 'x-agent-id', ak: 'x-ak', ts: 'x-ts', sign: 'x-sign' };
/** Where the channel saves the files that the phone sends: in the turn's folder, or else in the agent's workspace. */
export const PHONE_MEDIA_FOLDERS = { ofTask: 'media/inbound', ofAgent: 'tmp/pelvo' };

/** These addresses stand for pipes, whose paths are in the secrets frame. */
export const FILE_UPLOAD_PROXY_PIPE_BASE = 'pipe://upload';
export const EXPERT_REPO_PIPE_BASE = 'pipe://expertRepo';
/** The environment variable with the address of the expert repository. */
export const EXPERT_REPO_VARIABLE = 'REZUVEVOVIZ_EXPERT_REPO_URL';

/** The models that the memory service asks for. */
export const MEMORY_LLM_MODEL = 'tamsel-swift';
export const MEMORY_EMBED_MODEL = 'tamsel-embedding';
