import { useEffect, useState } from 'react';
import { useNavigate, useParams } from 'react-router-dom';
import type { ChatMessage } from '#shared/chat/chat';
import type { ChatTurn } from '../chat-model/turns.ts';
import { ChatInput } from '../composer/chat-input.tsx';
import { DockToggle } from '../dock/view/dock-toggle.tsx';
import { UNATTENDED_NOTE } from '../scheduled/describe-schedule.ts';
import { shouldLeaveChatAfterMissingConversation } from '../store/conversation-list.ts';
import { useAppStore } from '../store/index.ts';
import { FailedState } from '../ui/page/page-state.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { DockedApproval } from './cards/docked-approval.tsx';
import { ChatProviders } from './chat-providers.tsx';
import { measureChatDom } from './list/measure-chat-dom.ts';
import { TurnList } from './list/turn-list.tsx';
import { useTurns } from './list/use-turns.ts';
import { TaskPanel, TaskPanelToggle } from './panel/task-panel.tsx';
import { useTaskPanel } from './panel/use-task-panel.ts';
import { useSummonNavigation } from './team/use-summon-navigation.ts';
import { TurnAnnouncement } from './turn/turn-announcement.tsx';
import styles from './chat-page.module.css';

const NO_MESSAGES: ChatMessage[] = [];

export function ChatPage() {
  const { id = '' } = useParams();
  return <ChatView key={id} conversationId={id} />;
}

function ChatView({ conversationId }: { conversationId: string }) {
  const title = useAppStore(
    ({ conversations, stagedConversations }) =>
      (conversations.find(({ id }) => id === conversationId) ?? stagedConversations[conversationId])?.title,
  );
  const isScheduled = useAppStore((state) => state.conversations.find(({ id }) => id === conversationId)?.isScheduled);
  const isGone = useAppStore((state) => shouldLeaveChatAfterMissingConversation(state, conversationId));
  const openConversation = useAppStore((state) => state.openConversation);
  const clearActiveConversation = useAppStore((state) => state.clearActiveConversation);
  const navigate = useNavigate();
  const [isOpening, setOpening] = useState(true);
  const messages = useAppStore((state) => state.messages[conversationId] ?? NO_MESSAGES);
  const turns = useTurns(messages);
  const panel = useTaskPanel(conversationId);
  useSummonNavigation(conversationId);

  useEffect(() => {
    let isShown = true;
    useAppStore.getState().markChatPageMounted(conversationId, measureChatDom);
    void openConversation(conversationId).then((isOpen) => {
      if (!isShown) return;
      setOpening(false);
      // The workspace folder is missing; a dialog asks the user what to do.
      if (!isOpen) void navigate('/', { replace: true });
    });
    return () => {
      isShown = false;
      clearActiveConversation(conversationId);
    };
  }, [conversationId, openConversation, clearActiveConversation, navigate]);

  useEffect(() => {
    if (isGone) void navigate('/', { replace: true });
  }, [isGone, navigate]);

  return (
    <div className={styles.page} data-testid="chat-page">
      <TurnAnnouncement conversationId={conversationId} />
      <header className={styles.head}>
        <h1 className={styles.title} title={title}>
          {title}
        </h1>
        {/* Answers usually start at the third heading level. */}
        <h2 className="visually-hidden">对话内容</h2>
        <TaskPanelToggle isOpen={panel.isOpen} onToggle={panel.toggle} />
        <DockToggle />
      </header>
      <ChatProviders
        conversationId={conversationId}
        messages={messages}
        turns={turns}
        onOpenArtifacts={panel.openArtifacts}
      >
        <div className={styles.body}>
          <div className={styles.column}>
            <Messages conversationId={conversationId} turns={turns} isOpening={isOpening} />
            <footer className={styles.foot}>
              <DockedApproval conversationId={conversationId} turns={turns} />
              {isScheduled && <p className={styles.note}>{UNATTENDED_NOTE}下面的权限只用于你发送的消息。</p>}
              <ChatInput conversationId={conversationId} />
            </footer>
          </div>
          {panel.isOpen && <TaskPanel turns={turns} artifactsRequest={panel.artifactsRequest} />}
        </div>
      </ChatProviders>
    </div>
  );
}

interface MessagesProps {
  conversationId: string;
  turns: ChatTurn[];
  isOpening: boolean;
}

function Messages({ conversationId, turns, isOpening }: MessagesProps) {
  const isSyncing = useAppStore((state) => conversationId in state.historySyncing);
  // Its first question appears once its files and its expert are ready.
  const isNew = useAppStore((state) => conversationId in state.stagedConversations);
  const isQueued = useAppStore((state) => conversationId in state.queuedSends);
  const isRead = useAppStore((state) => state.historyPaging[conversationId]?.initialized);
  const openConversation = useAppStore((state) => state.openConversation);

  if (turns.length > 0)
    return <TurnList conversationId={conversationId} turns={turns} isSyncing={isOpening || isSyncing} />;
  // Its question is shown above the composer.
  if (isNew && isQueued) return <div className={styles.state} />;
  if (isOpening || isSyncing || isNew) {
    return (
      <div className={`${styles.state} ${styles.loading}`} role="status" data-testid="chat-loading">
        <Spinner /> 正在加载对话
      </div>
    );
  }
  if (!isRead) {
    return (
      <div className={styles.state} data-testid="chat-load-failed">
        <FailedState text="对话加载失败，请重试" onRetry={() => void openConversation(conversationId)} />
      </div>
    );
  }
  return (
    <div className={styles.state} data-testid="chat-empty">
      还没有消息，在下方描述你的目标
    </div>
  );
}
