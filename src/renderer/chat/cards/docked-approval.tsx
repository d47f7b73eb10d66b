import { pendingApprovals } from '../../chat-model/run.ts';
import { type ChatTurn, liveRunForTurn } from '../../chat-model/turns.ts';
import { useAppStore } from '../../store/index.ts';
import { ApprovalCard } from './approval-card.tsx';

/** Shows an approval above the composer when no turn can, e.g. because the history failed to load. */
export function DockedApproval({ conversationId, turns }: { conversationId: string; turns: readonly ChatTurn[] }) {
  const approval = useAppStore(({ runs }) => {
    const run = runs[conversationId];
    const [first] = pendingApprovals(run);
    if (!first) return undefined;
    return turns.some((turn, index) => liveRunForTurn(turn, run, index === turns.length - 1)) ? undefined : first;
  });
  return approval && <ApprovalCard approval={approval} dock />;
}
