import { completeAuditRecord, sanitizeAuditValue, type AuditInput } from './audit.ts';
import { DayFiles } from './day-files.ts';
import { LineBatch } from './line-batch.ts';
import { conversationLogFileName, inferConversationId, splitLogCategory } from './lines.ts';
import { createLogRetentionScheduler } from './retention.ts';
import { SecretGuard, type SecretProvider } from './secret-guard.ts';
import { formatLogTime } from './times.ts';

export interface LogContext {
  conversationId?: string;
  /** The run, interaction or interrupt that the line belongs to. */
  requestId?: string;
  /** One of many lines of a stream. It is written a moment later, or before the next ordinary line. */
  isBatched?: boolean;
}

/** The process-wide log. It never throws: a failed write only loses that line. */
export interface Logger {
  info(message: string, context?: LogContext): void;
  warn(message: string, context?: LogContext): void;
  error(message: string, context?: LogContext): void;
  writeAudit(record: AuditInput): void;
  /** Appends a preformatted line to a file in the current day's folder. */
  writeRaw(file: string, line: string, context?: LogContext): void;
  /** Registers a source of secrets. Its current values are masked in every line written. */
  guard(provider: SecretProvider): void;
  /** Masks the registered secrets in a text. */
  mask(text: string): string;
  readonly logDir: string;
  dispose(): void;
}

export type Log = Pick<Logger, 'info' | 'warn' | 'error' | 'writeAudit'>;

const MAIN_LOG = 'main.log';
const AUDIT_LOG = 'audit.log';

export function createLogger(logDir: string, now: () => Date = () => new Date()): Logger {
  const retention = createLogRetentionScheduler({
    logDir,
    now,
    onResult({ purgedDayKeys, removedEntries, failedEntries }) {
      if (removedEntries + failedEntries === 0) return;
      info(`[log] 清理过期日志: 日期=${purgedDayKeys.join(',')} 删除=${removedEntries} 失败=${failedEntries}`);
    },
  });
  retention.scheduleStartup();
  const files = new DayFiles(logDir, retention.notifyDayRollover);
  const secrets = new SecretGuard();

  const neverThrowing =
    <Args extends unknown[]>(write: (...args: Args) => void) =>
    (...args: Args) => {
      try {
        write(...args);
      } catch {
        // A full disk must not break the operation being logged.
      }
    };

  const append = (time: Date, text: string, conversationId?: string) =>
    files.append(time, conversationId ? `conversations/${conversationLogFileName(conversationId)}` : MAIN_LOG, text);
  let batchSecrets: string[] = [];
  const batch = new LineBatch(
    neverThrowing((text, conversationId) => append(now(), secrets.mask(text, batchSecrets), conversationId)),
  );

  const writerOf = (level: string) =>
    neverThrowing((message: string, context: LogContext = {}) => {
      const time = now();
      const { category, text } = splitLogCategory(message);
      const request = context.requestId ? ` req=${context.requestId}` : '';
      const line = `${formatLogTime(time)} ${level} [${category}] ${text}${request}`;
      const conversationId = context.conversationId ?? inferConversationId(message);
      if (context.isBatched && !line.includes('\n')) {
        if (batch.isEmpty) batchSecrets = secrets.current();
        return batch.add(`${line}\n`, conversationId);
      }
      batch.flush();
      // Indent continuation lines so that a message can't forge a log record.
      const entry = `${secrets.mask(line).replaceAll('\n', '\n    ')}\n`;
      append(time, entry);
      if (conversationId) append(time, entry, conversationId);
    });

  const info = writerOf('INFO');
  const warn = writerOf('WARN');
  const onProcessWarning = (warning: Error) => warn(`[${warning.name}] ${warning.message}`);
  process.on('warning', onProcessWarning);

  return {
    logDir,
    info,
    warn,
    error: writerOf('ERROR'),
    writeAudit: neverThrowing((input) => {
      const time = now();
      // Mask before truncating, because the guard wouldn't recognize a truncated secret.
      const record = secrets.maskValue(completeAuditRecord(input, time));
      files.append(time, AUDIT_LOG, `${JSON.stringify(sanitizeAuditValue(record))}\n`);
    }),
    writeRaw: neverThrowing((file, line, { conversationId } = {}) => {
      const entry = `${secrets.mask(line)}\n`;
      files.append(now(), file, entry);
      if (conversationId) append(now(), entry, conversationId);
    }),
    guard: (provider) => secrets.add(provider),
    mask: (text) => secrets.mask(text),
    dispose() {
      process.off('warning', onProcessWarning);
      retention.dispose();
      batch.flush();
      files.close();
    },
  };
}
