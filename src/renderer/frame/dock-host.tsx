import { useWorkspaceToolsTarget } from '../chat/workspace-tools-target.ts';
import { ElementCommentPopup } from '../composer/element-comment/element-comment-popup.tsx';
import { WorkspaceDock } from '../dock/view/workspace-dock.tsx';

export function DockHost({ conversationId }: { conversationId?: string }) {
  const target = useWorkspaceToolsTarget(conversationId ?? '');
  const ready = target.phase === 'ready' ? target : undefined;
  return (
    <>
      <WorkspaceDock
        conversationId={conversationId}
        loading={target.phase === 'checking'}
        unavailableReason={target.phase === 'unavailable' ? target.reason : undefined}
        hostPath={ready?.hostPath}
        workspaceId={ready?.workspaceId}
      />
      <ElementCommentPopup conversationId={conversationId} />
    </>
  );
}
