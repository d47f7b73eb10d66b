// Names that this app and the cloud services agree on.

export const AGENT_EVENT_NAMESPACE = 'AgentEvent';
export const SYNC_TOPIC_UPDATE_NAME = 'SyncTopicUpdate';
export const AGENT_EVENT_WORKSPACE_QUERY = 'WorkspaceQuery';
export const AGENT_EVENT_PERMISSION_QUERY = 'PermissionQuery';

/** The header of a tool step in a cloud reply. */
export const STEP_INFO_NAMESPACE = 'Common';
export const STEP_INFO_NAME = 'StepInfo';

export const FUSED_GLOBAL_MEMORY_FILE_NAME = 'global_summary_fused.md';
