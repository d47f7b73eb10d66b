import { useState } from 'react';
import type { Conversation } from '#shared/chat/chat';
import { useAppStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { MessageModal } from '../ui/message-modal.tsx';
import { TextField } from '../ui/text-field.tsx';
import { useAction } from '../ui/use-action.ts';
import { TitleSuggestions } from './title-suggestions.tsx';

export function TaskRenameDialog({ task, onClose }: { task: Conversation; onClose(): void }) {
  const renameConversation = useAppStore((state) => state.renameConversation);
  const [title, setTitle] = useState(task.title);
  const { busy, error, run } = useAction();

  const rename = () =>
    run(async () => {
      await renameConversation(task.id, title);
      onClose();
    }, '重命名失败');

  return (
    <MessageModal
      title="重命名任务"
      hasForm
      busy={busy}
      error={error}
      onClose={onClose}
      buttons={
        <>
          <Button onClick={onClose} disabled={busy}>
            取消
          </Button>
          <Button kind="primary" type="submit" form="rename-task" disabled={busy}>
            保存
          </Button>
        </>
      }
    >
      <form
        id="rename-task"
        onSubmit={(event) => {
          event.preventDefault();
          void rename();
        }}
      >
        <TextField
          aria-label="任务名称"
          value={title}
          onChange={(event) => setTitle(event.target.value)}
          onFocus={(event) => event.target.select()}
          autoFocus
        />
      </form>
      <TitleSuggestions taskId={task.id} onPick={setTitle} />
    </MessageModal>
  );
}
