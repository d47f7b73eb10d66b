import { useEffect, useRef } from 'react';
import styles from './media-player.module.css';

interface MediaPlayerProps {
  src: string;
  isVideo: boolean;
  /** Playback pauses when the tab goes to the background. */
  active: boolean;
  onError(): void;
}

export function MediaPlayer({ src, isVideo, active, onError }: MediaPlayerProps) {
  const ref = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    if (!active) ref.current!.pause();
  }, [active]);
  const Player = isVideo ? 'video' : 'audio';
  return (
    <div className={styles.stage}>
      <Player ref={ref} src={src} controls controlsList="nodownload noremoteplayback" onError={onError} />
    </div>
  );
}
