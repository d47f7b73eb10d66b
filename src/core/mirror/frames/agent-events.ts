import { type Fields, fieldsOf, textOf } from '#shared/lib/fields';
import { hasHeader, messageParts } from '#shared/mirror/frames';
import { AGENT_EVENT_NAMESPACE } from '#shared/mirror/ids';
import {
  AGENT_EVENT_PERMISSION_QUERY,
  AGENT_EVENT_WORKSPACE_QUERY,
  SYNC_TOPIC_UPDATE_NAME,
} from '#shared/mirror/protocol';
import { STREAM_METHOD } from './parts.ts';
import { parseSyncTopicPayload, type SyncTopicUpdate } from './sync-update.ts';

const SUPPORTED_QUERIES = [AGENT_EVENT_WORKSPACE_QUERY, AGENT_EVENT_PERMISSION_QUERY];

const isNamed = (event: Fields, name: string) => hasHeader(event, { namespace: AGENT_EVENT_NAMESPACE, name });
const isSyncUpdate = (event: Fields) => isNamed(event, SYNC_TOPIC_UPDATE_NAME);
const isCronQuery = (event: Fields) => isNamed(event, 'CronQuery');
const isConsumable = (event: Fields) => isSyncUpdate(event) || isCronQuery(event) || isAnswerableQuery(event);
const eventsOf = (list: unknown) => (Array.isArray(list) ? list.map(fieldsOf) : []);

function isAnswerableQuery(event: Fields): boolean {
  const action = textOf(fieldsOf(event.payload).action) ?? 'query';
  return action === 'query' && SUPPORTED_QUERIES.some((name) => isNamed(event, name));
}

function dataPartEvents(frame: Fields): Fields[] {
  if (frame.method !== STREAM_METHOD) return [];
  return messageParts(frame).flatMap(({ kind, data }) => (kind === 'data' ? eventsOf(fieldsOf(data).events) : []));
}

/** Returns each part's list of events, or undefined if the frame holds anything but data parts. */
function pureEventLists(frame: Fields): Fields[][] | undefined {
  const { parts } = fieldsOf(fieldsOf(frame.params).message);
  if (frame.method !== STREAM_METHOD || !Array.isArray(parts)) return undefined;
  if (!parts.every((part) => fieldsOf(part).kind === 'data')) return undefined;
  const lists = parts.map((part) => fieldsOf(fieldsOf(part).data).events).filter((events) => events !== undefined);
  return lists.every(Array.isArray) ? lists.map(eventsOf) : undefined;
}

function collectStreamEvents(frame: Fields): Fields[] {
  if (frame.method !== STREAM_METHOD) return [];
  const { events } = fieldsOf(frame.content);
  return Array.isArray(events) ? eventsOf(events) : dataPartEvents(frame);
}

export function extractSyncTopicUpdates(frame: Fields): SyncTopicUpdate[] {
  const events = isSyncUpdate(frame) ? [frame] : collectStreamEvents(frame).filter(isSyncUpdate);
  return events.flatMap(({ payload }) => parseSyncTopicPayload(fieldsOf(payload)) ?? []);
}

/** Returns the names of the workspace and permission queries in a frame that holds only events. */
export function extractAgentEventQueries(frame: Fields): { names: string[]; hasUnhandledEvents: boolean } | undefined {
  const events = pureEventLists(frame)?.flat() ?? [];
  const names = events.filter(isAnswerableQuery).map(({ header }) => String(fieldsOf(header).name));
  return names.length > 0 ? { names, hasUnhandledEvents: !events.every(isConsumable) } : undefined;
}

/** Whether the frame holds only events that this computer handles itself, and so nothing for the agent. */
export function isClientConsumableAgentEventFrame(frame: Fields): boolean {
  if (frame.method !== STREAM_METHOD) return false;
  const content = eventsOf(fieldsOf(frame.content).events);
  const lists = content.length > 0 ? [content] : (pureEventLists(frame) ?? []);
  return lists.length > 0 && lists.every((events) => events.length > 0 && events.every(isConsumable));
}
