import { useEffect } from 'react';
import { useNavigate } from 'react-router-dom';
import { useAppStore, useExpertStore } from '../../store/index.ts';

/** Opens the expert center when the turn has ended in which the user chose to summon an expert themselves. */
export function useSummonNavigation(conversationId: string): void {
  const navigate = useNavigate();
  const isDue = useAppStore(
    ({ expertSummonNavigation: summon }) =>
      summon?.conversationId === conversationId && summon.accepted && summon.ready,
  );
  useEffect(() => {
    if (!isDue) return;
    useAppStore.getState().clearExpertSummonNavigation();
    useExpertStore.getState().setSummonReturnTo({ conversationId });
    void navigate('/experts');
  }, [isDue, conversationId, navigate]);
}
