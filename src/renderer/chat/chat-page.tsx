import { useEffect, useState } from 'react';
import { useNavigate, useParams } from 'react-router-dom';
import { ChatInput } from '../composer/chat-input.tsx';
import { shouldLeaveChatAfterMissingConversation } from '../store/conversation-list.ts';
import { useAppStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { TurnList } from './list/turn-list.tsx';
import styles from './chat-page.module.css';

export function ChatPage() {
  const { id = '' } = useParams();
  return <ChatView key={id} conversationId={id} />;
}

function ChatView({ conversationId }: { conversationId: string }) {
  const title = useAppStore((state) => state.conversations.find(({ id }) => id === conversationId)?.title);
  // A new task's first message is shown before the task is listed, and is removed if the task is rejected.
  const isGone = useAppStore(
    (state) => !(conversationId in state.messages) && shouldLeaveChatAfterMissingConversation(state, conversationId),
  );
  const openConversation = useAppStore((state) => state.openConversation);
  const clearActiveConversation = useAppStore((state) => state.clearActiveConversation);
  const navigate = useNavigate();
  const [isOpening, setOpening] = useState(true);

  useEffect(() => {
    let isShown = true;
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
      <header className={styles.head}>
        <h1 className={styles.title} title={title}>
          {title}
        </h1>
      </header>
      <Messages conversationId={conversationId} isOpening={isOpening} />
      <footer className={styles.foot}>
        <ChatInput conversationId={conversationId} />
      </footer>
    </div>
  );
}

function Messages({ conversationId, isOpening }: { conversationId: string; isOpening: boolean }) {
  const messages = useAppStore((state) => state.messages[conversationId]);
  const isSyncing = useAppStore((state) => conversationId in state.historySyncing);
  const isRead = useAppStore((state) => state.historyPaging[conversationId]?.initialized);
  const openConversation = useAppStore((state) => state.openConversation);

  if (messages?.length) return <TurnList conversationId={conversationId} messages={messages} />;
  if (isOpening || isSyncing) {
    return (
      <div className={`${styles.state} ${styles.loading}`} role="status" data-testid="chat-loading">
        <Spinner /> 正在加载对话
      </div>
    );
  }
  if (!isRead) {
    return (
      <div className={styles.state} role="alert" data-testid="chat-load-failed">
        对话加载失败
        <Button onClick={() => void openConversation(conversationId)}>重试</Button>
      </div>
    );
  }
  return (
    <div className={styles.state} data-testid="chat-empty">
      还没有消息，在下方描述你的目标
    </div>
  );
}
