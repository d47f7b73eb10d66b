import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { zarn } from '../bridge/zarn.ts';
import { createMessageSearch, type MessageSearch } from './message-search.ts';
import type { Candidate } from './use-candidates.ts';

/** Searches whenever the keyword or the set of tasks changes, and again when a task gets new messages. */
export function useMessageSearch(keyword: string, candidates: Map<string, Candidate>): MessageSearch {
  const [search] = useState(() => createMessageSearch(zarn.chat));
  // As text, so that a list that was only reordered doesn't restart the search.
  const scope = useMemo(() => JSON.stringify([...candidates.keys()].sort()), [candidates]);
  const latestChange = candidates.values().next().value?.conversation.updatedAt;

  const warmUp = useEffectEvent(() => {
    const requestId = crypto.randomUUID();
    zarn.chat.warmMessageSearch({ requestId, conversationIds: [...candidates.keys()] }).catch(() => undefined);
    return () => void zarn.chat.cancelMessageSearch(requestId).catch(() => undefined);
  });

  useEffect(() => warmUp(), []);
  useEffect(() => search.open(), [search]);
  useEffect(() => search.search(keyword, JSON.parse(scope) as string[]), [search, keyword, scope, latestChange]);
  return search;
}
