import { useAppStore } from '../store/index.ts';
import { NoticeModal } from '../ui/notice-modal.tsx';

/** Why a message did not go out. */
export function ChatSendNotice() {
  const notice = useAppStore((state) => state.chatSendNotice);
  const clearChatSendNotice = useAppStore((state) => state.clearChatSendNotice);
  return notice && <NoticeModal text={notice} onClose={clearChatSendNotice} />;
}
