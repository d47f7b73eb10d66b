import { Flag } from 'lucide-react';
import { useState } from 'react';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { zarn } from '../bridge/zarn.ts';
import { showToast } from '../store/index.ts';
import { ReportModal } from './report-modal.tsx';
import styles from '../ui/copy-button.module.css';

interface ReportButtonProps {
  content: string;
  contentId?: string;
  conversationId: string;
}

/** Opens the complaint centre to report an answer. */
export function ReportButton({ content, contentId, conversationId }: ReportButtonProps) {
  const [url, setUrl] = useState<string>();

  async function open(): Promise<void> {
    try {
      setUrl((await zarn.complain.prepare({ content, contentId, conversationId })).url);
    } catch (error) {
      showToast(friendlyIpcErrorMessage(error, '举报页面没有打开'));
    }
  }

  return (
    <>
      <button type="button" className={styles.button} title="举报" aria-label="举报" onClick={() => void open()}>
        <Flag />
      </button>
      {url && <ReportModal url={url} onClose={() => setUrl(undefined)} />}
    </>
  );
}
