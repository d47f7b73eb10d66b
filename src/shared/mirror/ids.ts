// The ids and header names that the computer, the cloud and the phone must agree on.
import { isLikelyPhoneNativeConvId } from '../chat/conversation-ids.ts';
import { DELETED_STATUS, MOBILE_HITL_TASK_MARK } from './protocol.ts';

export {
  CLOUD_MAIN_TOPIC_ID,
  isCloudMainTopicConvId,
  isLikelyPhoneNativeConvId,
  isPelvoSessionId,
  isPhoneTopicTitlePlaceholder,
} from '../chat/conversation-ids.ts';

export const CLOUD_MAIN_TOPIC_TITLE = '主话题';

/** Whether a remote topic id can only have been made by the phone, so that no local session is reported under it. */
export function isPurePhoneConvId(id: string): boolean {
  return isLikelyPhoneNativeConvId(id.trim());
}

/**
 * Returns the topic id under which a local conversation is reported. It is the session id itself, because the gateway
 * runs a phone prompt in the session that the prompt's topic names.
 */
export function toLocalConvId(conversationId: string): string {
  return conversationId.trim();
}

/** Returns the interrupt of a question id of the form "INTERRUPT#INDEX", or an empty string for any other id. */
export function interruptIdFromQuestionId(questionId: string): string {
  return /^(.+)#\d+$/.exec(questionId.trim())?.[1] ?? '';
}

/** Whether an answer is for this card. `extraIds` are other ids that the card's questions are known by. */
export function questionIdsMatchInterrupt(questionIds: string[], interruptId: string, extraIds: string[]): boolean {
  const interrupt = interruptId.trim();
  const known = [interrupt, ...extraIds.map((id) => id.trim())].filter(Boolean);
  const matches = (id: string) => known.includes(id.trim()) || interruptIdFromQuestionId(id) === interrupt;
  return interrupt !== '' && questionIds.some(matches);
}

export function originTaskIdFromMobileHitlTaskId(taskId: string): string {
  const id = taskId.trim();
  const mark = id.indexOf(MOBILE_HITL_TASK_MARK);
  return mark > 0 ? id.slice(0, mark) : id;
}

/** The header of an event, command or directive. */
export interface ItemHeader {
  namespace: string;
  name: string;
}

export const AGENT_EVENT_NAMESPACE = 'AgentEvent';

export const STREAMING_TEXT_HEADER = { namespace: 'UserInteraction', name: 'DisplayStreamingText' } as const;
export const FILE_INFO_HEADER = { namespace: 'Command', name: 'UpdateFileInfo' } as const;

export const REPORT_EVENT = 'ReportConversations';

/** The `status` of an interaction. A running turn and a completed one share 0; only the final flag tells them apart. */
export const INTERACTION_STATUS = { normal: 0, failed: 1, aborted: 3, running: 4 } as const;

export function isSoftDeletedStatus(status: unknown): boolean {
  return typeof status === 'string' && status.trim().toLowerCase() === DELETED_STATUS;
}

/** The cloud knows two permission modes for a topic. */
export type TopicPermissionMode = 'auto_approve' | 'full_access';

export function isTopicPermissionMode(value: unknown): value is TopicPermissionMode {
  return value === 'auto_approve' || value === 'full_access';
}

export function permissionProfileToTopicPropertyMode(profile: string | undefined): TopicPermissionMode {
  return profile === 'full_access' ? 'full_access' : 'auto_approve';
}
