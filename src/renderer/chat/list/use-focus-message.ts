import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { useLocation, useNavigate } from 'react-router-dom';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { type ChatTurn, findTurnByMessageId } from '../../chat-model/turns.ts';
import { useAppStore } from '../../store/index.ts';
import type { FoundText } from '../../ui/found-text.ts';
import { focusTurn } from './turn-focus.ts';

/** Lets the turn render before it is measured. */
const FOCUS_DELAY_MS = 180;

interface FocusMessageOptions {
  conversationId: string;
  view: RefObject<HTMLElement | null>;
  turns: readonly ChatTurn[];
  isSyncing: boolean;
  stopFollowing(): void;
}

/**
 * Brings the message named by the navigation state `focusMessageId` into view, and in it the text that a search has
 * found (`foundText`). Loads older pages until the message is there.
 * Clears the state afterwards, so the same message can be requested again. Returns the id of the turn, which the caller
 * must render.
 */
export function useFocusMessage({ conversationId, view, turns, isSyncing, stopFollowing }: FocusMessageOptions) {
  const { pathname, state, key: request } = useLocation();
  const navigate = useNavigate();
  const paging = useAppStore(({ historyPaging }) => historyPaging[conversationId]);
  const loadOlderMessages = useAppStore((store) => store.loadOlderMessages);
  const messageId = textOf(fieldsOf(state).focusMessageId);
  const found = fieldsOf(state).foundText as FoundText | undefined;
  const turn = findTurnByMessageId(turns, messageId);
  const turnId = turn?.id;
  const isQuestion = turn?.user?.id === messageId;
  const isShown = useRef(false);
  const finish = useEffectEvent(() => void (isShown.current && navigate(pathname, { replace: true })));

  // While the code of the next page loads, React hides this page but keeps its other effects. Clearing the state then
  // would take the user back.
  useLayoutEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  useEffect(() => {
    if (!messageId || turnId || isSyncing || paging?.loading) return;
    if (!paging?.hasMore || paging.error) return finish();
    stopFollowing();
    void loadOlderMessages(conversationId);
  }, [messageId, turnId, isSyncing, paging, conversationId, loadOlderMessages, stopFollowing]);

  useEffect(() => {
    if (!turnId) return;
    stopFollowing();
    let cancel: (() => void) | undefined;
    const timer = setTimeout(() => {
      const list = view.current!;
      const turn = list.querySelector(`[data-testid="${CSS.escape(`chat-turn-${turnId}`)}"]`);
      if (turn) cancel = focusTurn(list, { turn, isQuestion, found, stopFollowing }, () => finish());
      else finish();
    }, FOCUS_DELAY_MS);
    return () => {
      clearTimeout(timer);
      cancel?.();
    };
  }, [request, turnId, isQuestion, found, view, stopFollowing]);

  return turnId;
}
