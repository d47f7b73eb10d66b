import { Button } from './button.tsx';
import { MessageModal } from './message-modal.tsx';

/** A message that the user must acknowledge. */
export function NoticeModal({ text, onClose }: { text: string; onClose(): void }) {
  return (
    <MessageModal
      title="提示"
      onClose={onClose}
      buttons={
        <Button kind="primary" style={{ outline: 'none' }} onClick={onClose} autoFocus>
          知道了
        </Button>
      }
    >
      {text}
    </MessageModal>
  );
}
