import type { Fields } from '#shared/lib/fields';

/** Who reports: the signed-in account and this computer. */
export interface ReportDevice {
  uid: string;
  deviceId: string;
  deviceName: string;
}

export interface TopicRow {
  conv_id: string;
  title: string;
  /** As received. Read it with `timeOf`. */
  last_message_at?: unknown;
  sandboxtype?: string;
  device_name?: string;
  status?: unknown;
  permission_mode?: string;
}

/** One turn as the cloud stores it, whichever device ran it. Times are in milliseconds. */
export interface SyncInteractionRow {
  sync_interaction_id?: string;
  seq?: number;
  status?: number;
  created_at?: number;
  finish_time?: number;
  consumedPoints?: number;
  query?: { content?: string; metadata?: Fields };
  response?: { content?: string; tool_calls?: unknown[]; metadata?: Fields; directives?: unknown[] };
}

export interface DeletedInteraction {
  sync_interaction_id: string;
  deleted_at?: unknown;
}

export interface TopicListing {
  items: TopicRow[];
  /** The topics that the cloud lists as deleted. */
  deletedConvIds: string[];
  /** False if the paging ended early. A topic that such a listing lacks may still exist. */
  complete: boolean;
}

export interface InteractionsPage {
  conv_id: string;
  items: SyncInteractionRow[];
  deleted: DeletedInteraction[];
  page: number;
  page_size: number;
  /** After `queryAllConversations`, true means that the history is incomplete. */
  has_more: boolean;
}

export interface ReportAskUserAnswer {
  question_id: string;
  selected_options: string[];
  custom_text?: string;
}

export interface TopicTarget {
  convId: string;
  /** "local" for a topic of this computer. The default is "cloud". */
  sandboxType?: string;
}

export interface MobileInvokeRsp {
  convId: string;
  askUserId: string;
  answers: ReportAskUserAnswer[];
  userCancel?: boolean;
  syncInteractionId?: string;
}

/** One-shot requests to the report service. Each one throws if it fails, and none is retried. */
export interface TopicQueries {
  queryAllTopics(input?: { pageSize?: number; sandboxType?: string }): Promise<TopicListing>;
  queryAllConversations(input: TopicTarget & { pageSize?: number; lastSeq?: number }): Promise<InteractionsPage>;
  updateTopicTitle(input: TopicTarget & { title: string }): Promise<{ conv_id: string; title: string }>;
  updateTopicProperty(input: { convId: string; permissionMode: string }): Promise<{ conv_id: string }>;
  deleteTopic(input: TopicTarget): Promise<{ conv_id: string }>;
  deleteTopics(input: {
    convIds: string[];
    sandboxType?: string;
  }): Promise<{ conv_ids: string[]; failed_conv_ids?: string[] }>;
  topicRead(
    input: TopicTarget & { syncInteractionId?: string; seq?: number },
  ): Promise<{ conv_id: string; seq?: number }>;
  /** Sends the desktop's answer to a card of a turn that the phone started. Throws if it was not sent. */
  reportMobileInvokeRsp(input: MobileInvokeRsp): Promise<void>;
}
