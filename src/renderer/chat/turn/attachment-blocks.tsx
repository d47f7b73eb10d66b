import { upsertFileBlocks } from '../../chat-model/run-events.ts';
import type { ChatRun } from '../../chat-model/run.ts';
import type { ChatTurn } from '../../chat-model/turns.ts';
import { FileCard } from './file-card.tsx';
import styles from './attachment-blocks.module.css';

/** The images and files that a turn delivered. */
export function AttachmentBlocks({ turn, run }: { turn: ChatTurn; run?: ChatRun }) {
  const blocks = turn.responses.flatMap((response) => response.blocks);
  const images = blocks.filter((block) => block.type === 'image');
  const files = upsertFileBlocks(upsertFileBlocks([], blocks), run?.files ?? []);
  return (
    <>
      {images.map(({ url }) => (
        <img key={url} className={styles.image} src={url} alt="" referrerPolicy="no-referrer" />
      ))}
      {files.length > 0 && (
        <div className={styles.files} data-many={files.length > 1}>
          {files.map((file) => (
            <FileCard key={file.fileId ?? file.url ?? file.name} file={file} />
          ))}
        </div>
      )}
    </>
  );
}
