/*
 * Picks between an image and a text tile for a skill, and falls back to the letter tile when the
 * image fails to load.
 */
import { useState } from 'react';
import { characterHueOf } from '../ui/avatar-style.ts';
import styles from './skill-icon.module.css';

/** A web image, an emoji, or else the name's first letter on a colour of its own. */
export function SkillCardIcon({ name, icon, size = 32 }: { name: string; icon?: string; size?: number }) {
  // Holds the address that failed, not a flag, so a different icon is still tried.
  const [failed, setFailed] = useState<string>();
  const style = { width: size, height: size, fontSize: size * 0.55 };
  const shown = icon === failed ? undefined : icon;
  if (shown && /^https?:\/\//.test(shown)) {
    return (
      <img
        className={styles.icon}
        style={style}
        src={shown}
        alt=""
        loading="lazy"
        referrerPolicy="no-referrer"
        onError={() => setFailed(shown)}
      />
    );
  }
  // Destructuring takes a whole code point, so a surrogate pair isn't split. A blank name gives
  // '?'.
  const [letter = '?'] = name.trim();
  const colours = shown ? undefined : { background: `hsl(${characterHueOf(name)} 68% 52%)`, color: '#fff' };
  return (
    <span
      className={styles.icon}
      style={{ ...style, ...colours }}
      data-text={shown || letter.toUpperCase()}
      aria-hidden
    />
  );
}
