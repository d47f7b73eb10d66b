import { useEffect, useState } from 'react';
import { envOfConversation } from '#shared/chat/conversation-ids';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore } from '../store/index.ts';

/** The folder on this computer that a task's tools work in. */
type WorkspaceToolsTarget =
  | { phase: 'unavailable'; reason: string }
  | { phase: 'ready'; hostPath: string; workspaceId?: string }
  | { phase: 'checking' };

const UNBOUND: WorkspaceToolsTarget = { phase: 'unavailable', reason: '当前任务未绑定本地工作空间' };

export function useWorkspaceToolsTarget(conversationId: string): WorkspaceToolsTarget {
  const conversation = useAppStore((state) => state.conversations.find(({ id }) => id === conversationId));
  const workspaceId = conversation?.workspaceId;
  const hostPath = useAppStore((state) => state.workspaces.find(({ id }) => id === workspaceId)?.hostPath);
  const [cached, setCached] = useState<{
    conversationId: string;
    workspaceId?: string;
    target: WorkspaceToolsTarget;
  }>();
  const isCloud = conversation !== undefined && envOfConversation(conversation) === '云端';
  const needsResolve = conversation !== undefined && !isCloud && !hostPath;

  useEffect(() => {
    if (!needsResolve) return;
    let isCurrent = true;
    void readTarget(conversationId).then((target) => isCurrent && setCached({ conversationId, workspaceId, target }));
    return () => {
      isCurrent = false;
    };
  }, [conversationId, workspaceId, needsResolve]);

  const known = cached?.conversationId === conversationId ? cached : undefined;
  if (!conversation) return known?.target ?? UNBOUND;
  if (isCloud) return { phase: 'unavailable', reason: '当前任务为云端任务，未绑定本地工作空间' };
  if (hostPath) return { phase: 'ready', hostPath, workspaceId };
  return known && known.workspaceId === workspaceId ? known.target : { phase: 'checking' };
}

async function readTarget(conversationId: string): Promise<WorkspaceToolsTarget> {
  try {
    const result = await zarn.workspaces.resolveConversationDirectory(conversationId);
    if (!result.ok) return { phase: 'unavailable', reason: result.error || '该历史任务没有独立项目目录' };
    const { hostPath, workspaceId } = result;
    return hostPath?.trim() ? { phase: 'ready', hostPath, workspaceId } : UNBOUND;
  } catch {
    return { phase: 'unavailable', reason: '读取项目目录失败' };
  }
}
