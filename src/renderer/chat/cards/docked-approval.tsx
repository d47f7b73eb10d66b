import { pendingApprovals } from '../../chat-model/run.ts';
import { type ChatTurn, liveRunForTurn } from '../../chat-model/turns.ts';
import { useAppStore } from '../../store/index.ts';
import { ApprovalCard } from './approval-card.tsx';

/** Shows an approval above the composer when no turn can, e.g. because the history failed to load. */
export function DockedApproval({ conversationId, lastTurn }: { conversationId: string; lastTurn?: ChatTurn }) {
  const approval = useAppStore(({ runs }) => {
    const run = runs[conversationId];
    const [first] = pendingApprovals(run);
    return first && !(lastTurn && liveRunForTurn(lastTurn, run, true)) ? first : undefined;
  });
  return approval && <ApprovalCard approval={approval} dock />;
}
