import { CircleHelp } from 'lucide-react';
import { type CSSProperties, type SyntheticEvent, useEffect, useState } from 'react';
import { Overlay } from '../ui/overlay.tsx';
import { pageZoom } from '../ui/page-zoom.ts';
import styles from './package-area.module.css';

const TIP_WIDTH = 320;
const MARGIN = 12;
const GAP = 6;
/** An icon closer than this to the top of the window has no room for the tip above it. */
const ROOM_ABOVE = 64;

/** Explains why a package was granted as compensation. */
export function PrivilegeCompensationTip({ title, description }: { title: string; description: string }) {
  const [position, setPosition] = useState<CSSProperties>();
  const text = `${title}：${description}`;
  const show = ({ currentTarget }: SyntheticEvent<HTMLElement>) => setPosition(tipPosition(currentTarget));
  const hide = () => setPosition(undefined);

  useEffect(() => {
    if (!position) return;
    const hideOnScroll = () => setPosition(undefined);
    window.addEventListener('scroll', hideOnScroll, true);
    return () => window.removeEventListener('scroll', hideOnScroll, true);
  }, [position]);

  return (
    <>
      <button
        type="button"
        className={styles.help}
        aria-label={text}
        onPointerEnter={show}
        onClick={show}
        onPointerLeave={hide}
        onBlur={hide}
      >
        <CircleHelp />
      </button>
      {position && (
        <Overlay label="提示">
          <div role="tooltip" className={styles.tip} style={position}>
            {text}
          </div>
        </Overlay>
      )}
    </>
  );
}

function tipPosition(icon: HTMLElement): CSSProperties {
  const rect = icon.getBoundingClientRect();
  const width = Math.min(TIP_WIDTH, innerWidth - 2 * MARGIN);
  const left = Math.max(MARGIN, Math.min(rect.left + rect.width / 2 - width / 2, innerWidth - width - MARGIN));
  // The rectangle is in window pixels, while the tip's lengths are scaled by the font size setting.
  const zoom = pageZoom();
  const edge =
    rect.top < ROOM_ABOVE ? { top: (rect.bottom + GAP) / zoom } : { bottom: (innerHeight - rect.top + GAP) / zoom };
  return { width: width / zoom, left: left / zoom, ...edge };
}
