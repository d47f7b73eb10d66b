import { Fragment, memo } from 'react';
import styles from './process-row.module.css';

const WORD_DELAY_MS = 150;
const MAX_DELAY_MS = 3000;

/** Fades in each new word of a label: all at once if `active`, otherwise one after another. */
export const StreamText = memo(function StreamText({ text, active = true }: { text: string; active?: boolean }) {
  const words = text.split(/\s+/).filter(Boolean);
  return words.map((word, index) => (
    <Fragment key={`${index}-${word}`}>
      {index > 0 && ' '}
      <span
        className={styles.word}
        style={active ? undefined : { animationDelay: `${Math.min(index * WORD_DELAY_MS, MAX_DELAY_MS)}ms` }}
      >
        {word}
      </span>
    </Fragment>
  ));
});
