import { completeAuditRecord, sanitizeAuditValue, type AuditInput } from './audit.ts';
import { DayFiles } from './day-files.ts';
import { conversationLogFileName, inferConversationId, splitLogCategory } from './lines.ts';
import { SecretGuard, type SecretProvider } from './secret-guard.ts';
import { formatLogTime } from './times.ts';

export interface LogContext {
  conversationId?: string;
  /** The run, interaction or interrupt that the line belongs to. */
  requestId?: string;
}

type Level = 'info' | 'warn' | 'error';

const MAIN_LOG = 'main.log';

/** The one log of the process. No call throws: a failed write loses that line and nothing else. */
export interface Logger {
  info(message: string, context?: LogContext): void;
  warn(message: string, context?: LogContext): void;
  error(message: string, context?: LogContext): void;
  writeAudit(record: AuditInput): void;
  /** Appends a line of the caller's own form to a file of the day's folder. */
  writeRaw(file: string, line: string): void;
  /** No line will hold a value that the provider names at that moment. */
  guard(provider: SecretProvider): void;
  readonly logDir: string;
  dispose(): void;
}

export type Log = Pick<Logger, 'info' | 'warn' | 'error' | 'writeAudit'>;

export function createLogger(logDir: string, now: () => Date = () => new Date()): Logger {
  const files = new DayFiles(logDir);
  const secrets = new SecretGuard();

  function append(file: string, time: Date, text: string) {
    try {
      files.append(time, file, `${text}\n`);
    } catch {
      // A full disk must not stop the work that is being logged.
    }
  }

  function write(level: Level, message: string, context: LogContext = {}) {
    const time = now();
    const { category, text } = splitLogCategory(message);
    const conversationId = context.conversationId ?? inferConversationId(message);
    const request = context.requestId ? ` req=${context.requestId}` : '';
    const line = secrets.mask(`${formatLogTime(time)} ${level.toUpperCase()} [${category}] ${text}${request}`);
    append(MAIN_LOG, time, line);
    if (conversationId) append(`conversations/${conversationLogFileName(conversationId)}`, time, line);
  }

  return {
    logDir,
    info: (message, context) => write('info', message, context),
    warn: (message, context) => write('warn', message, context),
    error: (message, context) => write('error', message, context),
    writeRaw: (file, line) => append(file, now(), secrets.mask(line)),
    writeAudit(input) {
      const time = now();
      const record = completeAuditRecord(input, time);
      append('audit.log', time, JSON.stringify(sanitizeAuditValue(record)));
    },
    guard: (provider) => secrets.add(provider),
    dispose: () => files.close(),
  };
}
