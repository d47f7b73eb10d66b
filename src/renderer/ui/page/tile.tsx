import type { LucideIcon } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import { hueOf } from '../avatar-style.ts';
import styles from './tile.module.css';

interface TileProps {
  /** Gives the letter, and the colour unless `hue` is set. */
  name: string;
  src?: string;
  icon?: LucideIcon;
  hue?: number;
  size?: number;
}

/** A picture. If there is none or it fails to load, an icon or the name's first letter on a tinted square. */
export function Tile({ name, src, icon: Icon, hue = hueOf(name), size = 32 }: TileProps) {
  const [failedSrc, setFailedSrc] = useState<string>();
  const style = { '--hue': hue, width: size, height: size, fontSize: size * 0.45 } as CSSProperties;
  if (src && src !== failedSrc) {
    const onError = () => setFailedSrc(src);
    return (
      <img className={styles.tile} style={style} src={src} alt="" referrerPolicy="no-referrer" onError={onError} />
    );
  }
  const [letter = '?'] = name.trim();
  return (
    <span className={styles.tile} style={style} data-letter={Icon ? undefined : letter.toUpperCase()} aria-hidden>
      {Icon && <Icon />}
    </span>
  );
}
