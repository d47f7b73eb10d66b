/*
 * Turns a modal into promises that a save can await: `alert` and `confirm` put a question into
 * state, and closing the dialog answers it. There is room for one question, so a new one replaces
 * the former, which the effect's cleanup then resolves with false.
 */
import { useEffect, useState } from 'react';
import { useSaveQuestion } from '../../../store/unsaved-tabs.ts';
import { Button } from '../../../ui/button.tsx';
import { MessageModal } from '../../../ui/message-modal.tsx';

interface Question {
  message: string;
  /**
   * False for an alert, which has no cancel button but can still be closed, with false as its
   * answer.
   */
  canCancel: boolean;
  resolve(isAgreed: boolean): void;
}

/** Dialogs that a save waits for. Render `dialog` in the pane. */
export function useSaveDialog() {
  const [question, setQuestion] = useState<Question>();
  // A save must not wait for a dialog that went away with its pane.
  useEffect(() => () => question?.resolve(false), [question]);
  const ask = (canCancel: boolean) => (message: string) =>
    new Promise<boolean>((resolve) => setQuestion({ message, canCancel, resolve }));
  // Resolves before the effect's cleanup runs, so the cleanup's false comes too late to change a
  // yes.
  function close(isAgreed: boolean): void {
    setQuestion(undefined);
    question?.resolve(isAgreed);
  }
  useSaveQuestion(() => close(false));
  const dialog = question && (
    <MessageModal
      key={question.message}
      title="保存演示文稿"
      width={480}
      onClose={() => close(false)}
      buttons={
        <>
          {question.canCancel && <Button onClick={() => close(false)}>取消</Button>}
          <Button kind="primary" autoFocus onClick={() => close(true)}>
            确定
          </Button>
        </>
      }
    >
      <span style={{ whiteSpace: 'pre-line' }}>{question.message}</span>
    </MessageModal>
  );
  return { dialog, alert: ask(false), confirm: ask(true) };
}
