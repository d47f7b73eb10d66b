import { randomUUID } from 'node:crypto';
import type { UserTaskContext } from './inbound.ts';

export const CHANNEL_OFFLINE_NOTICE = '电脑上的本地服务尚未连接，请稍后重试。';

export interface AgentResponseFrame {
  msgType: 'agent_response';
  agentId: string;
  sessionId?: string;
  taskId: string;
  msgDetail: string;
}

type Addressee = UserTaskContext & { agentId: string };

function artifactFrame(to: Addressee, id: string, final: boolean, artifact: object): AgentResponseFrame {
  const { agentId, sessionId, taskId } = to;
  const result = { taskId, kind: 'artifact-update', append: false, lastChunk: true, final, artifact };
  const msgDetail = JSON.stringify({ id, jsonrpc: '2.0', result });
  return { msgType: 'agent_response', agentId, sessionId, taskId, msgDetail };
}

/** Ends a turn that the agent won't answer. */
export function buildChannelOfflineFinalFrame(to: Addressee, text = CHANNEL_OFFLINE_NOTICE): AgentResponseFrame {
  const now = Date.now();
  return artifactFrame(to, `msg_${now}`, true, { artifactId: `artifact_${now}`, parts: [{ kind: 'text', text }] });
}

/** A complete artifact that doesn't end the task. */
export function buildAgentEventQueryResponse(
  to: Addressee & { requestId: string },
  commands: object[],
): AgentResponseFrame {
  const artifact = { artifactId: randomUUID(), parts: [{ kind: 'data', data: { commands } }] };
  return artifactFrame(to, to.requestId, false, artifact);
}
