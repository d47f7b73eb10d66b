/*
 * Shows the store's notice about an unsent message, either as plain text or, when the balance is
 * insufficient, with an offer to buy membership. The notice exists as long as the store holds its
 * text, and each button or close action goes through `clearChatSendNotice`.
 */
import { useEffect } from 'react';
import { INSUFFICIENT_BALANCE_CODE } from '#shared/account/billing';
import { focusComposer } from '../composer/editing-surface.tsx';
import { requestMembershipModal } from '../membership/membership-modal.tsx';
import { useAppStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { MessageModal } from '../ui/message-modal.tsx';
import { NoticeModal } from '../ui/notice-modal.tsx';
import { UnaskedDialog } from '../ui/unasked-dialog.tsx';

/** Shows why a message could not be sent. */
export function ChatSendNotice() {
  const notice = useAppStore((state) => state.chatSendNotice);
  return <UnaskedDialog>{notice && <SendNotice notice={notice} />}</UnaskedDialog>;
}

/**
 * The effect returns `focusComposer` as its cleanup, so the composer gets the focus when the
 * notice goes away, not when it appears.
 */
function SendNotice({ notice }: { notice: string }) {
  const needsPoints = useAppStore((state) => state.chatSendNoticeCode === INSUFFICIENT_BALANCE_CODE);
  const clearChatSendNotice = useAppStore((state) => state.clearChatSendNotice);
  // The message is back in the composer, where the user can change it.
  useEffect(() => focusComposer, []);
  // Stays below the hooks, which must run in the same order whichever dialog is shown.
  if (!needsPoints) return <NoticeModal text={notice} onClose={clearChatSendNotice} />;

  function buy(): void {
    // Without this the notice would still be there along with the membership modal.
    clearChatSendNotice();
    requestMembershipModal();
  }

  return (
    <MessageModal
      title="会员续费通知"
      onClose={clearChatSendNotice}
      buttons={
        <>
          <Button onClick={clearChatSendNotice}>稍后再说</Button>
          <Button kind="primary" onClick={buy} autoFocus data-testid="chat-purchase-membership">
            购买会员
          </Button>
        </>
      }
    >
      {notice}
    </MessageModal>
  );
}
