import { Undo2, WandSparkles } from 'lucide-react';
import { composerDraftKey } from '../../store/composer-drafts.ts';
import { useAppStore } from '../../store/index.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { usePolish } from './use-polish.ts';

const LOOKS = {
  idle: { label: '润色', icon: WandSparkles },
  polishing: { label: '取消润色', icon: Spinner },
  done: { label: '撤销润色', icon: Undo2 },
};

interface PolishButtonProps {
  conversationId: string | undefined;
  showError(text: string): void;
}

export function PolishButton({ conversationId, showError }: PolishButtonProps) {
  const hasText = useAppStore((state) => /\S/.test(state.composerDrafts[composerDraftKey(conversationId)]?.text ?? ''));
  const { phase, toggle } = usePolish(conversationId, showError);
  const { label, icon } = LOOKS[phase];
  return (
    <IconButton
      icon={icon}
      label={label}
      disabled={!hasText}
      // Clicking must not take the focus from the editor.
      onMouseDown={(event) => event.preventDefault()}
      onClick={toggle}
    />
  );
}
