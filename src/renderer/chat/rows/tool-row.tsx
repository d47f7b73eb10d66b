import {
  Download,
  FileSearch,
  FileText,
  Globe,
  Image,
  type LucideIcon,
  SquarePen,
  SquareTerminal,
  Wrench,
} from 'lucide-react';
import { memo } from 'react';
import type { ChatRunTool } from '../../chat-model/run.ts';
import {
  formatToolPreview,
  getToolPresentation,
  readableInput,
  type ToolKind,
  type ToolPreview,
} from '../../chat-model/tool-presentation.ts';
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

export const ToolRow = memo(function ToolRow({ tool }: { tool: ChatRunTool }) {
  const { kind, label, primary } = getToolPresentation(tool);
  const Icon = ICONS[kind];
  const isRunning = tool.status === 'running';
  const parameter = inlineText(primary?.value);
  return (
    <ProcessRow
      icon={isRunning ? <Spinner /> : <Icon />}
      label={label}
      name={`${label}，${RESULT_LABELS[tool.status]}`}
      title={parameter}
      note={
        <>
          {parameter && <code className={styles.parameter}>{parameter}</code>}
          {tool.status === 'failed' && <span className={styles.failed}>失败</span>}
        </>
      }
      canOpen
      isLive={isRunning}
      testId="chat-tool"
    >
      {() => <ToolDetails tool={tool} />}
    </ProcessRow>
  );
});

function inlineText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : (JSON.stringify(value) ?? '');
}

function ToolDetails({ tool }: { tool: ChatRunTool }) {
  const { primary, additionalInput } = getToolPresentation(tool);
  const isRunning = tool.status === 'running';
  return (
    <div className={styles.details}>
      <div className={styles.name}>{tool.name}</div>
      <ToolDetail title={primary?.label ?? '详情'} value={formatToolPreview(primary?.value)} />
      <ToolDetail title="参数" value={formatToolPreview(readableInput(additionalInput))} />
      <ToolDetail title={isRunning ? '当前输出' : '结果'} value={formatToolPreview(tool.output)} />
      <div className={tool.status === 'failed' ? styles.failed : styles.name}>{RESULT_LABELS[tool.status]}</div>
    </div>
  );
}

function ToolDetail({ title, value: { text, truncated } }: { title: string; value: ToolPreview }) {
  if (!text) return null;
  return (
    <section>
      <h5 className={styles.title}>{title}</h5>
      <pre className={styles.preview} tabIndex={0} aria-label={title}>
        {text}
      </pre>
      {truncated && <p className={styles.name}>内容超过 8,000 字符，已截断预览</p>}
    </section>
  );
}
