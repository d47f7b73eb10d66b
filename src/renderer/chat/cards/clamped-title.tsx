import { useEffect, useRef, useState } from 'react';
import styles from './hitl-card.module.css';

const HOVER_DELAY_MS = 500;
const DISMISS_DELAY_MS = 300;

/** Only one tip is open at a time. */
let closeOpenTip: (() => void) | undefined;

/** A title of a few lines. If it is longer, hovering shows all of it. */
export function ClampedTitle({ id, text }: { id: string; text: string }) {
  const heading = useRef<HTMLHeadingElement>(null);
  const [isHovered, setHovered] = useState(false);
  const [isOpen, setOpen] = useState(false);

  useEffect(() => {
    if (isHovered === isOpen) return;
    const close = () => setOpen(false);
    const open = () => {
      const { scrollHeight, clientHeight } = heading.current!;
      if (scrollHeight <= clientHeight + 1) return;
      closeOpenTip?.();
      closeOpenTip = close;
      setOpen(true);
    };
    const timer = isHovered ? setTimeout(open, HOVER_DELAY_MS) : setTimeout(close, DISMISS_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isHovered, isOpen]);

  return (
    <div className={styles.heading} onMouseEnter={() => setHovered(true)} onMouseLeave={() => setHovered(false)}>
      <h2 ref={heading} id={id} className={styles.title}>
        {text}
      </h2>
      {isOpen && (
        <div className={styles.tip} role="tooltip">
          {text}
        </div>
      )}
    </div>
  );
}
