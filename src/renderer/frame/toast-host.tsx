import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { visibleText } from '#shared/lib/visible-text';
import { useToastStore } from '../store/index.ts';
import type { AppToast } from '../store/toast.ts';
import { useContentCenterX } from '../ui/content-center.ts';
import { IconButton } from '../ui/icon-button.tsx';
import styles from './toast-host.module.css';

/** Must match the fade-out duration in the style sheet. */
const FADE_OUT_MS = 320;

/** Lives in the document body, so that a full-screen dock doesn't hide it. */
export function ToastHost() {
  const toast = useToastStore((state) => state.toast);
  return createPortal(
    // Without `aria-live`, an open dialog would hide it.
    <div className={styles.host} role="status" aria-live="polite">
      {toast && <Toast key={`${toast.id}:${toast.message}`} toast={toast} />}
    </div>,
    document.body,
  );
}

function Toast({ toast: { id, message, durationMs, icon, tone, detail } }: { toast: AppToast }) {
  const clearToast = useToastStore((state) => state.clearToast);
  /** A toast with a detail stays while it is hovered, so that its tooltip can be read. */
  const [isHeld, setHeld] = useState(false);
  const isLasting = durationMs === Infinity;
  useContentCenterX();

  useEffect(() => {
    if (isHeld || isLasting) return;
    const timer = setTimeout(() => clearToast(id), durationMs);
    return () => clearTimeout(timer);
  }, [id, durationMs, isHeld, isLasting, clearToast]);

  return (
    <div
      className={styles.toast}
      style={isLasting ? undefined : { animationDelay: `0s, ${Math.max(0, durationMs - FADE_OUT_MS)}ms` }}
      title={detail && visibleText(detail)}
      data-tone={tone}
      data-held={isHeld || isLasting}
      data-testid="toast"
      onPointerEnter={() => setHeld(true)}
      onPointerLeave={() => setHeld(false)}
    >
      {icon}
      <span>{visibleText(message)}</span>
      {isLasting && <IconButton icon={X} label="关闭提示" onClick={() => clearToast(id)} />}
    </div>
  );
}
