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

interface ArtifactUpdate {
  append?: true;
  final: boolean;
  artifact: object;
  status?: { state: 'failed' };
}

function artifactFrame(to: Addressee, id: string, update: ArtifactUpdate): AgentResponseFrame {
  const { agentId, sessionId, taskId } = to;
  const result = { taskId, kind: 'artifact-update', append: false, lastChunk: true, ...update };
  const msgDetail = JSON.stringify({ id, jsonrpc: '2.0', result });
  return { msgType: 'agent_response', agentId, sessionId, taskId, msgDetail };
}

/** Ends a turn that the agent won't answer. */
export function buildChannelOfflineFinalFrame(to: Addressee, text = CHANNEL_OFFLINE_NOTICE): AgentResponseFrame {
  return failureFrame(to, text);
}

/** Ends a turn that has broken off. The phone keeps what it has of the answer. */
export function buildBrokenOffFinalFrame(to: Addressee, notice: string): AgentResponseFrame {
  return failureFrame(to, `\n\n${notice}`, { append: true });
}

function failureFrame(to: Addressee, text: string, flags?: Pick<ArtifactUpdate, 'append'>): AgentResponseFrame {
  const now = Date.now();
  const artifact = { artifactId: `artifact_${now}`, parts: [{ kind: 'text', text }] };
  // Without the status, the phone would call the turn completed.
  return artifactFrame(to, `msg_${now}`, { ...flags, final: true, artifact, status: { state: 'failed' } });
}

/** A complete artifact that doesn't end the task. */
export function buildAgentEventQueryResponse(
  to: Addressee & { requestId: string },
  commands: object[],
): AgentResponseFrame {
  const artifact = { artifactId: randomUUID(), parts: [{ kind: 'data', data: { commands } }] };
  return artifactFrame(to, to.requestId, { final: false, artifact });
}
