import { Sparkles } from 'lucide-react';
import { memo, type ReactNode, useState, useSyncExternalStore } from 'react';
import type { ChatBlock, ChatMessage, FileBlock } from '#shared/chat/chat';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { DOWNLOAD_RUNNING_TEXT } from '#shared/files/files';
import { isHttpUrl } from '#shared/files/preview-targets';
import { visibleText } from '#shared/lib/visible-text';
import { artifactFileName } from '../../artifacts/artifact-paths.ts';
import { FILE_GONE, isFileGone } from '../../artifacts/file-actions.tsx';
import { FileTypeIcon } from '../../artifacts/file-type-icon.tsx';
import { zarn } from '../../bridge/zarn.ts';
import { withLabels } from '../../chat-model/file-names.ts';
import { formatMessageStamp } from '../../chat-model/turn-status.ts';
import { labelOf } from '../../composer/editor/chip-widget.ts';
import { rememberCopied } from '../../composer/editor/copied-content.ts';
import { WebElementChipView } from '../../composer/web-element-chip.tsx';
import { skillDisplayOf } from '../../market/market-snapshot.ts';
import { showToast } from '../../store/index.ts';
import { CopyButton } from '../../ui/copy-button.tsx';
import { FileName } from '../../ui/file-name.tsx';
import { FoldedText } from '../../ui/folded-text.tsx';
import { CategoryPicture } from './category-picture.tsx';
import { useChatScope } from './chat-scope.ts';
import { elementGroupChip, groupConsecutiveWebElements } from './element-groups.ts';
import { draftOfQuestion, placeFiles } from './question-files.ts';
import styles from './user-bubble.module.css';

export const UserBubble = memo(function UserBubble({ message }: { message: ChatMessage }) {
  const { files, blocks } = placeFiles(message.blocks);
  const draft = draftOfQuestion(message.blocks);
  const { text } = withLabels(draft, labelOf);
  return (
    <div className={styles.user} data-testid="chat-user">
      <div className={styles.bubble}>
        {files.length > 0 && (
          <div className={styles.files}>
            {files.map((file) => (
              <FileChip key={file.url ?? file.name} file={file} />
            ))}
          </div>
        )}
        {groupConsecutiveWebElements(blocks).map((item, index) =>
          item.kind === 'block' ? (
            renderBlock(item.block, index)
          ) : (
            <WebElementChipView key={index} {...elementGroupChip(item.blocks)} />
          ),
        )}
      </div>
      <div className={styles.actions} data-uncopied>
        <Stamp time={message.createdAt} />
        <CopyButton text={text} onCopy={() => rememberCopied(text, draft)} iconOnly />
      </div>
    </div>
  );
});

/** "今天" must not stay when the window is open overnight. */
function Stamp({ time }: { time: number }) {
  const today = useSyncExternalStore(checkEveryMinute, startOfToday);
  return <time>{formatMessageStamp(time, today)}</time>;
}

const startOfToday = () => new Date().setHours(0, 0, 0, 0);

function checkEveryMinute(check: () => void): () => void {
  const timer = setInterval(check, 60_000);
  return () => clearInterval(timer);
}

function renderBlock(block: ChatBlock, index: number): ReactNode {
  switch (block.type) {
    case 'text':
      return <FoldedText key={index} text={stripCronScheduleNameSuffix(block.text)} />;
    case 'file':
      return <FileChip key={index} file={block} />;
    case 'skill':
      return (
        <Chip key={index} icon={<Sparkles />} title={`Skill：${block.name}`}>
          {block.name ? skillDisplayOf(block.name) : 'Skill'}
        </Chip>
      );
    case 'category':
      return (
        <Chip
          key={index}
          icon={<CategoryPicture name={block.name} icon={block.icon} />}
          title={block.name && `分类：${block.name}`}
        >
          {block.name || '分类'}
        </Chip>
      );
    default:
      return null;
  }
}

function FileChip({ file: { name, url = '', sourceUrl } }: { file: FileBlock }) {
  const { conversationId, onOpenFilePreview } = useChatScope();
  const label = name ?? artifactFileName(url);
  const [isBusy, setBusy] = useState(false);

  async function open(): Promise<void> {
    const isRemote = isHttpUrl(url);
    const address = isRemote ? url : sourceUrl;
    if (!address || (!isRemote && !(await isFileGone(url)))) return onOpenFilePreview(url);
    // The task still has the copy that was sent.
    setBusy(true);
    const copy = await zarn.files.redownloadCloudFile(conversationId, address, label).catch(() => undefined);
    setBusy(false);
    if (copy?.ok) onOpenFilePreview(copy.path);
    else if (copy?.error === DOWNLOAD_RUNNING_TEXT) showToast(copy.error);
    else showToast(isRemote ? '无法下载这个附件，链接可能已过期' : FILE_GONE);
  }

  return (
    <button
      type="button"
      className={styles.file}
      disabled={!url || isBusy}
      aria-busy={isBusy}
      onClick={() => void open()}
    >
      <Chip icon={<FileTypeIcon name={label} />} title={visibleText(url)}>
        <FileName name={label} />
      </Chip>
    </button>
  );
}

function Chip({ icon, title, children }: { icon: ReactNode; title?: string; children: ReactNode }) {
  return (
    <span className={styles.chip} title={title}>
      {icon}
      <span>{children}</span>
    </span>
  );
}
