import { Undo2, WandSparkles } from 'lucide-react';
import { composerDraftKey } from '../../store/composer-drafts.ts';
import { useAppStore } from '../../store/index.ts';
import { ignoreSecondClick } from '../../ui/second-click.ts';
import { Spinner } from '../../ui/spinner.tsx';
import { usePolish } from './use-polish.ts';
import styles from './polish-button.module.css';

const LOOKS = {
  idle: { label: '润色', Icon: WandSparkles },
  polishing: { label: '取消润色', Icon: Spinner },
  done: { label: '撤销润色', Icon: Undo2 },
};

interface PolishButtonProps {
  conversationId: string | undefined;
  showError(text: string): void;
}

export function PolishButton({ conversationId, showError }: PolishButtonProps) {
  const hasText = useAppStore((state) => /\S/.test(state.composerDrafts[composerDraftKey(conversationId)]?.text ?? ''));
  const { phase, toggle } = usePolish(conversationId, showError);
  const { label, Icon } = LOOKS[phase];
  return (
    <button
      type="button"
      className={styles.button}
      title={label}
      aria-label={label}
      disabled={!hasText}
      // Clicking must not take the focus from the editor.
      onMouseDown={(event) => event.preventDefault()}
      onClick={ignoreSecondClick(toggle)}
    >
      <Icon />
    </button>
  );
}
