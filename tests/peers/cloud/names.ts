// Names that the protocols leave to the services. docs/peers.md lists where the application keeps them.

export const SYNC_UPDATE = { namespace: 'AgentEvent', name: 'SyncTopicUpdate' };
export const CARD_ANSWER = { namespace: 'AgentEvent', name: 'InvokeRsp' };
export const STREAMING_TEXT = { namespace: 'UserInteraction', name: 'DisplayStreamingText' };
export const STEP = { namespace: 'Common', name: 'StepInfo' };
export const DELETED_TOPIC = 'deleted';
/** Follows the asking turn's task id in the task id of a phone's answer to a card. */
export const ANSWER_TASK_MARK = '_hitl_';
