/**
 * Values that the protocols of the cloud's topics, of its agent and of the phone leave open. They were chosen here and
 * must be compared with the real services. docs/peers.md names the symptom of each wrong one.
 */

// Topics

export const QUERY_TOPICS_EVENT = 'QueryTopics';
export const QUERY_CONVERSATIONS_EVENT = 'QueryConversations';
export const TOPIC_READ_EVENT = 'TopicRead';
export const UPDATE_TOPIC_TITLE_EVENT = 'UpdateTopicTitle';
export const TOPIC_PROPERTY_UPDATE_EVENT = 'TopicPropertyUpdate';
export const DELETE_TOPIC_EVENT = 'DeleteTopic';
export const DELETE_TOPICS_EVENT = 'DeleteTopics';
export const INVOKE_RSP_EVENT = 'InvokeRsp';

/** The name of the event with which the cloud tells what another device has changed in a topic. */
export const SYNC_TOPIC_UPDATE_NAME = 'SyncTopicUpdate';

/** The only `status` of a topic that deletes it here, with its history. */
export const DELETED_STATUS = 'deleted';

/** A card that asks the user for an approval or an answer, both on the phone channel and in reports. */
export const CARD_HEADER = { namespace: 'AgentEvent', name: 'Invoke' } as const;
/** The answer to a card, whichever device gave it. */
export const CARD_ANSWER_HEADER = { namespace: 'AgentEvent', name: 'InvokeRsp' } as const;

/** The files of an answer. */
export const IMAGE_CARD_HEADER = { namespace: 'UserInteraction', name: 'DisplayQVXCardData' } as const;
export const DOCUMENT_CARD_HEADER = { namespace: 'UserInteraction', name: 'DisplayDocumentCard' } as const;
export const FORM_CARD_HEADER = { namespace: 'Common', name: 'DisplayFACard' } as const;

// The cloud agent

/** The user id in requests while nobody is signed in. */
export const DEFAULT_PLATFORM_USER_ID = 'anonymous';
export const CLIENT_VERSION_HEADER = 'x-client-version';

/** The header of a tool step in a reply. */
export const STEP_INFO_NAMESPACE = 'Common';
export const STEP_INFO_NAME = 'StepInfo';

/** A marker of the service's state before an answer, such as "[status:working]". */
export const CLOUD_STATUS_PREFIX = /^\[status:\w+\] ?/;

/** The memory summary that the cloud fuses from those of all devices. */
export const FUSED_GLOBAL_MEMORY_FILE_NAME = 'global_summary_fused.md';

// The phone

/** The phone may send the answer to a card in this namespace, too. */
export const OTHER_ANSWER_NAMESPACE = 'UserInteraction';
/** The phone answers a card under the task id of the asking turn, followed by this mark and a suffix of its own. */
export const MOBILE_HITL_TASK_MARK = '_hitl_';

/** Questions that the phone asks about this computer. */
export const AGENT_EVENT_WORKSPACE_QUERY = 'WorkspaceQuery';
export const AGENT_EVENT_PERMISSION_QUERY = 'PermissionQuery';
