import type { Log } from '#core/base';
import type { ConversationReportSink, TopicQueries } from '#core/reports';
import type { ChatMessage } from '#shared/chat/chat';
import type { FrameworkEvent } from '#shared/chat/events';
import { isLikelyPhoneNativeConvId, toLocalConvId } from '#shared/mirror/ids';
import type { CloudSide } from '../cloud-side.ts';
import { isCloudConversationId } from '../cloud/store/topic-rows.ts';
import type { ChatFacet, LocalFramework } from '../contract.ts';
import type { SyncTopicTombstone } from './tombstones.ts';
import type { TopicMarks } from './topic-marks.ts';

export type ConversationMode = 'local' | 'cloud';

/** What the phone mirror knows about the conversations that the phone started. */
export interface PhoneTopics {
  getByPhoneConvId(phoneConvId: string): { localSessionId: string } | undefined;
  getByLocalSessionId(sessionId: string): { phoneConvId: string } | undefined;
  unbindPhone(phoneConvId: string): unknown;
  /** Completes the agent's history, which may lack the files that the phone has sent. */
  withSentFiles(conversationId: string, messages: ChatMessage[]): ChatMessage[];
  beforeDelete(conversationId: string): void;
  /** Call it once the conversation is deleted. */
  forget(conversationId: string): void;
}

export interface ReportClient extends ConversationReportSink, TopicQueries {
  /** The listener receives the id of a conversation whose turn has been reported to its end. */
  setOnFinalReported(listener: (conversationId: string) => void): void;
  forgetUnsentTurns(conversationId: string): void;
  /** Tries now to send the conversation's ended turns that the cloud lacks. Never rejects. */
  sendEndedTurns(conversationId: string): Promise<void>;
}

/** One user's conversations, and the services that keep them in step with their cloud topics. */
export interface TopicScope {
  /** Aborted when the user leaves. A reply that arrives afterwards is dropped. */
  signal: AbortSignal;
  log: Log;
  emit(event: FrameworkEvent): void;
  local: LocalFramework;
  cloud: CloudSide;
  tombstones: SyncTopicTombstone;
  marks: TopicMarks;
  /**
   * Topics that were deleted since sign-in or are being deleted. A listing that was already under way may still name them,
   * and the phone may still ask in them.
   */
  deletedTopics: Set<string>;
  phone(): PhoneTopics | undefined;
  reports: ReportClient;
}

export function modeOf({ cloud }: TopicScope, conversationId: string): ConversationMode {
  // While the store is unreadable, a cloud task must be refused rather than run on this computer.
  const mayBeCloud = !cloud.store.isLoaded && isCloudConversationId(conversationId);
  return mayBeCloud || cloud.store.get(conversationId) ? 'cloud' : 'local';
}

export function chatOf({ local, cloud }: TopicScope, mode: ConversationMode): ChatFacet {
  return mode === 'cloud' ? cloud.framework.chat : local.chat;
}

/** Returns the id of the topic that the phone started for a local conversation, if it did. */
export function phoneTopicOf(phone: PhoneTopics | undefined, conversationId: string): string | undefined {
  const bound = phone?.getByLocalSessionId(conversationId)?.phoneConvId.trim();
  return bound || (isLikelyPhoneNativeConvId(conversationId) ? conversationId : undefined);
}

export function resolveRemoteTopicConvId(scope: TopicScope, conversationId: string, mode: ConversationMode): string {
  const id = conversationId.trim();
  if (!id) return '';
  if (mode === 'cloud') return scope.cloud.store.get(id)?.externalKey?.trim() || id;
  return phoneTopicOf(scope.phone(), id) ?? toLocalConvId(id);
}
