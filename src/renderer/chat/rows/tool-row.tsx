import {
  Download,
  FileSearch,
  FileText,
  Globe,
  Hand,
  Image,
  type LucideIcon,
  SquarePen,
  SquareTerminal,
  Wrench,
} from 'lucide-react';
import { memo } from 'react';
import { visibleText } from '#shared/lib/visible-text';
import type { ChatRunTool } from '../../chat-model/run.ts';
import {
  formatToolPreview,
  getToolPresentation,
  readableInput,
  type ToolKind,
  type ToolPreview,
} from '../../chat-model/tool-presentation.ts';
import { FileName } from '../../ui/file-name.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { ProcessRow } from './process-row.tsx';
import styles from './tool-row.module.css';

const ICONS: Record<ToolKind, LucideIcon> = {
  command: SquareTerminal,
  web: Globe,
  'file-read': FileText,
  'file-create': FileText,
  'file-edit': SquarePen,
  'file-search': FileSearch,
  image: Image,
  download: Download,
  general: Wrench,
};

const RESULT_LABELS: Record<ChatRunTool['status'], string> = {
  running: '执行中',
  completed: '执行成功',
  failed: '执行失败',
};
/** Some programs also write them for readers that show no colours. */
const COLOUR_CODES = /\u001b\[[\d;]*m/g;
const WAITING_LABEL = '等待你的确认';

interface ToolRowProps {
  tool: ChatRunTool;
  showInlineParam?: boolean;
  /** The call cannot start until the user approves or answers it. */
  isWaiting?: boolean;
}

export const ToolRow = memo(function ToolRow({ tool, showInlineParam = true, isWaiting = false }: ToolRowProps) {
  const { kind, label, primary } = getToolPresentation(tool);
  const Icon = ICONS[kind];
  const isRunning = tool.status === 'running';
  const text = inlineText(primary?.value);
  // A call without arguments has only its name, which users don't know.
  const parameter = text === tool.name ? '' : visibleText(text);
  const result = isWaiting ? WAITING_LABEL : RESULT_LABELS[tool.status];
  return (
    <ProcessRow
      icon={<Icon />}
      label={label}
      name={`${label}，${result}`}
      title={parameter || undefined}
      note={
        <>
          {showInlineParam && parameter && (
            <code className={styles.parameter} title={parameter}>
              {kind.startsWith('file-') ? <FileName name={parameter} /> : parameter}
            </code>
          )}
          {isWaiting ? <Hand className={styles.waiting} /> : <ToolStatusNote status={tool.status} />}
        </>
      }
      canOpen
      isLive={isRunning}
      testId="chat-tool"
    >
      {() => <ToolDetails tool={tool} result={result} isWaiting={isWaiting} />}
    </ProcessRow>
  );
});

export function ToolStatusNote({ status }: Pick<ChatRunTool, 'status'>) {
  if (status === 'running') return <Spinner />;
  return status === 'failed' && <span className={styles.failed}>失败</span>;
}

function inlineText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : (JSON.stringify(value) ?? '');
}

function ToolDetails({ tool, result, isWaiting }: { tool: ChatRunTool; result: string; isWaiting: boolean }) {
  const { primary, additionalInput } = getToolPresentation(tool);
  const isRunning = tool.status === 'running';
  return (
    <div className={styles.details}>
      <div className={styles.name}>{tool.name}</div>
      <ToolDetail
        title={primary?.label ?? '详情'}
        value={formatToolPreview(visibleText(readableInput(primary?.value)))}
      />
      <ToolDetail title="参数" value={formatToolPreview(visibleText(readableInput(additionalInput)))} />
      <ToolDetail
        title={isRunning ? '当前输出' : '结果'}
        value={formatToolPreview(tool.output?.replace(COLOUR_CODES, ''))}
      />
      <div className={`${styles.result} ${tool.status === 'failed' ? styles.failed : styles.name}`}>
        {isRunning && !isWaiting && <Spinner />}
        {tool.status === 'failed' && <b aria-hidden>!</b>}
        {result}
      </div>
    </div>
  );
}

interface ToolDetailProps {
  title: string;
  value: ToolPreview;
  /** Shown if there is no text. Without it, the section is left out. */
  placeholder?: string;
}

export function ToolDetail({ title, value: { text, truncated }, placeholder }: ToolDetailProps) {
  if (!text && !placeholder) return null;
  return (
    <section>
      <div className={styles.title}>{title}</div>
      {text ? (
        <pre className={styles.preview} tabIndex={0} data-reading role="group" aria-label={title}>
          {text}
        </pre>
      ) : (
        <p className={styles.name}>{placeholder}</p>
      )}
      {truncated && <p className={styles.name}>内容超过 8,000 字符，已截断预览</p>}
    </section>
  );
}
