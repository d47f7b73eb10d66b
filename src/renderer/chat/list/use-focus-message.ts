import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { useLocation, useNavigate } from 'react-router-dom';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { type ChatTurn, findTurnByMessageId } from '../../chat-model/turns.ts';
import { useAppStore } from '../../store/index.ts';
import { focusTurn } from './turn-focus.ts';

const FOCUS_HISTORY_MAX_PAGES = 50;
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
 * Brings the message named by the navigation state `focusMessageId` into view, loading older pages until it is found.
 * Clears the state afterwards, so the same message can be requested again. Returns the id of the turn, which the caller
 * must render.
 */
export function useFocusMessage({ conversationId, view, turns, isSyncing, stopFollowing }: FocusMessageOptions) {
  const { pathname, state, key: request } = useLocation();
  const navigate = useNavigate();
  const paging = useAppStore(({ historyPaging }) => historyPaging[conversationId]);
  const loadOlderMessages = useAppStore((store) => store.loadOlderMessages);
  const loaded = useRef({ request, pages: 0 });
  const messageId = textOf(fieldsOf(state).focusMessageId);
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
    const pages = loaded.current.request === request ? loaded.current.pages : 0;
    if (!paging?.hasMore || paging.error || pages >= FOCUS_HISTORY_MAX_PAGES) return finish();
    loaded.current = { request, pages: pages + 1 };
    stopFollowing();
    void loadOlderMessages(conversationId);
  }, [request, messageId, turnId, isSyncing, paging, conversationId, loadOlderMessages, stopFollowing]);

  useEffect(() => {
    if (!turnId) return;
    stopFollowing();
    let cancel: (() => void) | undefined;
    const timer = setTimeout(() => {
      const list = view.current!;
      const element = list.querySelector(`[data-testid="${CSS.escape(`chat-turn-${turnId}`)}"]`);
      // A scroll event at the bottom may have resumed following during the delay.
      stopFollowing();
      if (element) cancel = focusTurn(list, element, isQuestion, () => finish());
      else finish();
    }, FOCUS_DELAY_MS);
    return () => {
      clearTimeout(timer);
      cancel?.();
    };
  }, [request, turnId, isQuestion, view, stopFollowing]);

  return turnId;
}
