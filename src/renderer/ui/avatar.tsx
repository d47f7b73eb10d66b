import { type CSSProperties, useEffect, useState } from 'react';
import { avatarStyleFor } from './avatar-style.ts';
import styles from './avatar.module.css';

interface UserAvatarProps {
  src?: string;
  name: string;
  fontSize?: number;
}

/** The user's picture, or their initial if it is missing or fails to load. */
export function UserAvatar({ src, name, fontSize = 14 }: UserAvatarProps) {
  const [failedSrc, setFailedSrc] = useState<string>();

  useEffect(() => {
    const retry = () => setFailedSrc(undefined);
    window.addEventListener('online', retry);
    return () => window.removeEventListener('online', retry);
  }, []);

  if (src && src !== failedSrc) {
    return (
      <img
        className={styles.avatar}
        src={src}
        alt={name || '头像'}
        draggable={false}
        referrerPolicy="no-referrer"
        onError={() => setFailedSrc(src)}
      />
    );
  }
  const [initial = '?'] = name.trim();
  const style: CSSProperties = avatarStyleFor(name, fontSize);
  return <span className={styles.avatar} style={style} data-initial={initial.toUpperCase()} aria-hidden />;
}
