import { createHash } from 'node:crypto';
import { readFile, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { crc32, deflateRaw } from 'node:zlib';
import { Zip, type ZipInputFile } from 'fflate';
import { type Logger, formatLogTime, writeFileAtomic, logDayKey } from '#core/base';

export interface FeedbackLogPack {
  zipPath: string;
  /** Lowercase hex digest of the ZIP. */
  fileSha256: string;
  logsLength: number;
}

export interface LogPackOptions {
  log: Pick<Logger, 'logDir' | 'mask'>;
  /** Must be outside the log directory, so that packs don't include earlier packs. */
  packDir: string;
  /** Number of days to include, counting today. */
  days: number;
  now?: Date;
}

const PACK_RETENTION_MS = 24 * 3600_000;
const DAY_MS = 24 * 3600_000;
const DEFLATED = 8;

/** Packs the log files of the most recent days into a ZIP. */
export async function packFeedbackLogs(options: LogPackOptions): Promise<FeedbackLogPack> {
  const { packDir, now = new Date() } = options;
  const zip = await zipLogs(options, now);
  await removeOldPacks(packDir, now);
  const zipPath = join(packDir, `pelvodevu-logs-${packStamp(now)}.zip`);
  await writeFileAtomic(zipPath, zip, { mode: 0o600 });
  return { zipPath, fileSha256: createHash('sha256').update(zip).digest('hex'), logsLength: zip.length };
}

/** Compresses one file at a time, off the event loop, because logs can reach hundreds of megabytes. */
async function zipLogs({ log, days }: LogPackOptions, now: Date): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  const zip = new Zip((error, chunk) => {
    if (error) throw error;
    chunks.push(chunk);
  });
  for await (const path of collectFiles(log.logDir, days, now)) {
    const bytes = await readFile(join(log.logDir, path)).catch(() => undefined);
    if (!bytes) continue;
    const masked = maskSecrets(bytes, log);
    const entry: ZipInputFile = {
      filename: `pelvodevu-logs/${path}`,
      compression: DEFLATED,
      size: masked.length,
      crc: crc32(masked),
    };
    const packed = await promisify(deflateRaw)(masked, { level: 6 });
    zip.add(entry);
    entry.ondata!(null, packed, true);
  }
  zip.end();
  return Buffer.concat(chunks);
}

/** The logger masks its own output, but the agent's log files in the same directory are unmasked. */
function maskSecrets(bytes: Buffer, log: Pick<Logger, 'mask'>): Buffer {
  const text = bytes.toString('utf8');
  const masked = log.mask(text);
  return masked === text ? bytes : Buffer.from(masked);
}

/** Yields paths relative to `root`, with "/" separators on every platform. */
async function* collectFiles(root: string, days: number, now: Date, folder = ''): AsyncGenerator<string> {
  const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    const path = folder + entry.name;
    if (entry.isFile()) yield path;
    else if (entry.isDirectory() && !isDatedDirTooOld(entry.name, days, now)) {
      yield* collectFiles(root, days, now, `${path}/`);
    }
  }
}

/** Only directories named after a date can be too old. */
function isDatedDirTooOld(name: string, days: number, now: Date): boolean {
  if (!/^\d{4}-\d\d-\d\d$/.test(name)) return false;
  return Date.parse(logDayKey(now)) - Date.parse(name) > (days - 1) * DAY_MS;
}

async function removeOldPacks(packDir: string, now: Date): Promise<void> {
  const names = await readdir(packDir).catch(() => []);
  for (const name of names.filter((entry) => entry.endsWith('.zip'))) {
    const path = join(packDir, name);
    try {
      if (now.getTime() - (await stat(path)).mtimeMs > PACK_RETENTION_MS) await rm(path);
    } catch {
      // Retried when the next pack is created.
    }
  }
}

/** Includes milliseconds to keep file names unique. */
function packStamp(now: Date): string {
  return formatLogTime(now).replaceAll(/\D/g, '');
}
