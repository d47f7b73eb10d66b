import { completeAuditRecord, sanitizeAuditValue, type AuditInput } from './audit.ts';
import { DayFiles } from './day-files.ts';
import { conversationLogFileName, inferConversationId, splitLogCategory } from './lines.ts';
import { createLogRetentionScheduler } from './retention.ts';
import { SecretGuard, type SecretProvider } from './secret-guard.ts';
import { formatLogTime } from './times.ts';

export interface LogContext {
  conversationId?: string;
  /** The run, interaction or interrupt that the line belongs to. */
  requestId?: string;
}

/** The one log of the process. No call throws: a failed write loses that line and nothing else. */
export interface Logger {
  info(message: string, context?: LogContext): void;
  warn(message: string, context?: LogContext): void;
  error(message: string, context?: LogContext): void;
  writeAudit(record: AuditInput): void;
  /** Appends a line of the caller's own form to a file of the day's folder. */
  writeRaw(file: string, line: string): void;
  /** No line will hold a value that the provider names when the line is written. */
  guard(provider: SecretProvider): void;
  /** The text without these values. */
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
        // A full disk must not stop the work that is being logged.
      }
    };

  const writerOf = (level: string) =>
    neverThrowing((message: string, context: LogContext = {}) => {
      const time = now();
      const { category, text } = splitLogCategory(message);
      const request = context.requestId ? ` req=${context.requestId}` : '';
      const line = secrets.mask(`${formatLogTime(time)} ${level} [${category}] ${text}${request}`);
      // Indented, no line inside a message can pass for a record of its own.
      const entry = `${line.replaceAll('\n', '\n    ')}\n`;
      files.append(time, MAIN_LOG, entry);
      const conversationId = context.conversationId ?? inferConversationId(message);
      if (conversationId) files.append(time, `conversations/${conversationLogFileName(conversationId)}`, entry);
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
      // Masked before texts are cut: half a secret would pass the guard.
      const record = secrets.maskValue(completeAuditRecord(input, time));
      files.append(time, AUDIT_LOG, `${JSON.stringify(sanitizeAuditValue(record))}\n`);
    }),
    writeRaw: neverThrowing((file, line) => files.append(now(), file, `${secrets.mask(line)}\n`)),
    guard: (provider) => secrets.add(provider),
    mask: (text) => secrets.mask(text),
    dispose() {
      process.off('warning', onProcessWarning);
      retention.dispose();
      files.close();
    },
  };
}
