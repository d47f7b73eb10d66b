import { useEffect, useState } from 'react';
import { useAppStore } from '../../store/index.ts';
import { WebElementChipView } from '../web-element-chip.tsx';
import { webElementRowLabel, webElementTooltip } from '../web-element-labels.ts';
import styles from './attachments.module.css';

const CONFIRM_MS = 3000;

interface PickedElementsProps {
  draftKey: string;
  field: 'webElements' | 'dockElements';
}

/** The draft's elements of one kind. Clearing them takes two clicks, because it cannot be undone. */
export function PickedElements({ draftKey, field }: PickedElementsProps) {
  const elements = useAppStore((state) => state.composerDrafts[draftKey]?.[field]);
  const updateComposerDraft = useAppStore((state) => state.updateComposerDraft);
  const [confirming, setConfirming] = useState(false);

  useEffect(() => {
    const timer = confirming ? setTimeout(() => setConfirming(false), CONFIRM_MS) : undefined;
    return () => clearTimeout(timer);
  }, [confirming]);

  if (!elements?.length) return null;
  return (
    <span className={styles.elements}>
      <WebElementChipView
        count={elements.length}
        label={field === 'dockElements' ? '文档元素' : undefined}
        title={elements.map(elements.length > 1 ? webElementRowLabel : webElementTooltip).join('\n')}
        testId={field === 'dockElements' ? 'chat-input-dock-elements' : 'chat-input-web-elements'}
        confirming={confirming}
        onClear={() => {
          setConfirming(!confirming);
          if (confirming) updateComposerDraft(draftKey, (draft) => ({ ...draft, [field]: [] }));
        }}
      />
    </span>
  );
}
