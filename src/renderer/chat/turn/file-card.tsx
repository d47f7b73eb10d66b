import { File, FileArchive, FileCode, FileImage, FileSpreadsheet, FileText, type LucideIcon } from 'lucide-react';
import { use } from 'react';
import type { FileBlock } from '#shared/chat/chat';
import { zarn } from '../../bridge/zarn.ts';
import { isWebAddress } from '../../markdown/links.ts';
import { showToast } from '../../store/index.ts';
import { TeamContext } from '../team/team-context.ts';
import { useChatScope } from './chat-scope.ts';
import styles from './file-card.module.css';

const ICONS: [LucideIcon, RegExp][] = [
  [FileSpreadsheet, /\.(?:xlsx?|csv|tsv|et|numbers)$/i],
  [FileImage, /\.(?:png|jpe?g|gif|webp|svg|bmp)$/i],
  [FileArchive, /\.(?:zip|rar|7z|t?gz|tar)$/i],
  [FileCode, /\.(?:[jt]sx?|py|java|c|cpp|cs|go|rs|sh|ps1|html?|css|json|ya?ml|xml|sql)$/i],
  [FileText, /\.(?:docx?|pdf|md|txt|pptx?|rtf|wps)$/i],
];

/** A file delivered by the agent. */
export function FileCard({ file }: { file: FileBlock }) {
  const { hostPath } = useChatScope();
  const team = use(TeamContext);
  const memberLabel = file.memberName && (team?.memberDisplayOf(file.memberName).name ?? file.memberName);
  const target = fileLocation(file.url ?? '', hostPath);
  const name = file.name || target.split(/[\\/]/).at(-1) || '文件';
  const Icon = ICONS.find(([, names]) => names.test(name))?.[0] ?? File;

  async function open(): Promise<void> {
    try {
      await (isWebAddress(target) ? zarn.app.openExternal(target) : zarn.files.openPath(target));
    } catch {
      showToast('文件已被重命名或删除', 2400);
    }
  }

  return (
    <button
      type="button"
      className={styles.card}
      title={target}
      aria-label={`打开 ${name}`}
      disabled={!target || file.isError}
      data-testid="file-card"
      onClick={() => void open()}
    >
      <span className={styles.icon}>
        <Icon />
      </span>
      <span className={styles.text}>
        <span className={styles.name}>{name}</span>
        {file.isError ? (
          <span className={styles.error}>{file.errorMessage ?? '文件暂不可用'}</span>
        ) : (
          <span className={styles.path}>
            <bdi>{target.replace(/[\\/][^\\/]*$/, '')}</bdi>
          </span>
        )}
      </span>
      {memberLabel && <span className={styles.member}>{memberLabel}</span>}
      {!file.isError && <span className={styles.open}>打开</span>}
    </button>
  );
}

/** A relative path is relative to the task's folder. */
function fileLocation(url: string, hostPath: string | undefined): string {
  return url && hostPath && !/^(?:[a-z][a-z\d+.-]*:|[\\/])/i.test(url) ? `${hostPath}/${url}` : url;
}
