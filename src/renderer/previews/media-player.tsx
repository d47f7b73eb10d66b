import { useEffect, useLayoutEffect, useRef } from 'react';
import { Button } from '../ui/button.tsx';
import { useDerivedState } from './use-derived-state.ts';
import styles from './media-player.module.css';

interface MediaPlayerProps {
  src: string;
  isVideo: boolean;
  /** Playback pauses when the tab goes to the background. */
  active: boolean;
  onOpenOutside(): void;
  onError(): void;
}

export function MediaPlayer({ src, isVideo, active, onOpenOutside, onError }: MediaPlayerProps) {
  const ref = useRef<HTMLVideoElement>(null);
  const [hasOnlySound, setOnlySound] = useDerivedState<boolean>(src);
  // With a new version of the file, the player goes on where it was.
  useLayoutEffect(() => {
    const player = ref.current!;
    const { currentTime, paused } = player;
    player.src = src;
    player.currentTime = currentTime;
    if (!paused) player.play().catch(() => undefined);
  }, [src]);
  useEffect(() => {
    if (!active) ref.current!.pause();
  }, [active]);
  const Player = isVideo ? 'video' : 'audio';
  return (
    <div className={styles.stage}>
      <Player
        ref={ref}
        controls
        controlsList="nodownload noremoteplayback"
        // Browsers report no error for a video of which they can only play the sound.
        onLoadedMetadata={() => setOnlySound(isVideo && ref.current!.videoWidth === 0)}
        onError={onError}
      />
      {hasOnlySound && (
        <div className={styles.notice} role="status">
          <p>只能播放声音：文件里没有画面，或画面的编码格式暂不支持</p>
          <Button onClick={onOpenOutside}>用其他应用打开</Button>
        </div>
      )}
    </div>
  );
}
