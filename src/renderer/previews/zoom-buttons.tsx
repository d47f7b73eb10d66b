import styles from './viewer.module.css';

interface ZoomButtonsProps {
  zoom: number;
  min: number;
  max: number;
  disabled?: boolean;
  onStep(direction: 1 | -1): void;
}

export function ZoomButtons({ zoom, min, max, disabled, onStep }: ZoomButtonsProps) {
  return (
    <>
      <button
        type="button"
        title="缩小"
        aria-label="缩小"
        disabled={disabled || zoom <= min}
        onClick={() => onStep(-1)}
      >
        −
      </button>
      <span className={styles.zoom}>{Math.round(zoom * 100)}%</span>
      <button type="button" title="放大" aria-label="放大" disabled={disabled || zoom >= max} onClick={() => onStep(1)}>
        +
      </button>
    </>
  );
}
