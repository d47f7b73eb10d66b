import { mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { OfficeKind } from '#shared/files/office-messages';
import { MAX_BINARY_PREVIEW_BYTES } from '#shared/files/preview-kinds';
import { errorMessage } from '#shared/lib/errors';
import type { AutomationJob, Command, OfficeAutomation, OfficeTools } from '#shell/platform/office';
import type { AutomationExe } from './automation-processes.ts';
import type { OfficeConverterProbe, ProbeResult } from './converter-probe.ts';
import { prepareProfile, sofficeCommand } from './libre-office.ts';
import type { DocumentVersion, PdfCache } from './pdf-cache.ts';
import type { ProcessRunner, RunOptions } from './process-runner.ts';
import type { AutomationReaper } from './reaper.ts';
import { OfficeCleanupError, type Reporter } from './reporter.ts';
import { hasTrackedChanges, isMisreadByLibreOffice, makeSafeCopy } from './safe-copy.ts';

interface ServiceDeps {
  tools: Pick<OfficeTools, 'automation'>;
  runner: Pick<ProcessRunner, 'runOfficeProcess'>;
  reaper: Pick<AutomationReaper, 'listAutomationProcesses' | 'reapAfterConversion'>;
  reporter: Reporter;
  probes: Record<OfficeKind, Pick<OfficeConverterProbe, 'probe' | 'invalidate'>>;
  cache: PdfCache;
  tempRoot: string;
}

interface Conversion extends DocumentVersion {
  kind: OfficeKind;
}

interface Job extends Omit<AutomationJob, 'progId'> {
  dir: string;
  signal: AbortSignal;
}

/** Writes the PDF to the job's output path. */
type Converter = (job: Job) => Promise<void>;

const AUTOMATED_EXES: Record<string, AutomationExe> = {
  'Word.Application': 'word',
  'PowerPoint.Application': 'powerpoint',
  'KWps.Application': 'wps',
  'KWPP.Application': 'wpp',
};

/** Converts a document with the first installed program that succeeds, and caches the PDF. */
export class ConversionService {
  readonly #deps: ServiceDeps;

  constructor(deps: ServiceDeps) {
    this.#deps = deps;
  }

  /** Returns "failed" if this version recently failed to convert, and undefined if it hasn't been tried. */
  cachedPdf(version: DocumentVersion): Promise<Uint8Array | 'failed' | undefined> {
    return this.#deps.cache.get(version);
  }

  /** Calls must not overlap. An abort kills the converter, so that quitting doesn't wait for a long document. */
  async convertOfficeToPdf(conversion: Conversion, signal: AbortSignal): Promise<Uint8Array | undefined> {
    const { probes, cache, reporter } = this.#deps;
    const found = await probes[conversion.kind].probe();
    // The document may convert as soon as a program is installed.
    if (found.status !== 'found') return undefined;
    const document = await readVersion(conversion);
    let pdf: Uint8Array | undefined;
    try {
      const copy = document && (await makeSafeCopy(document));
      if (copy && !hasTrackedChanges(copy)) pdf = await this.#convert(conversion, copy, found, signal);
    } finally {
      if (!pdf && !signal.aborted) cache.putFailure(conversion);
    }
    if (pdf) await cache.put(conversion, pdf).catch((error) => reporter.emit('warn', errorMessage(error)));
    return pdf;
  }

  /** Works on a copy, because the converter would lock the user's file and put an owner file next to it. */
  async #convert({ inputPath, kind }: Conversion, copy: Uint8Array, found: ProbeResult, signal: AbortSignal) {
    const { tempRoot, probes, reporter } = this.#deps;
    const jobsDir = join(tempRoot, 'jobs');
    await mkdir(jobsDir, { recursive: true });
    const dir = await mkdtemp(join(jobsDir, 'job-'));
    const job = { kind, dir, signal, input: join(dir, `input${extname(inputPath)}`), output: join(dir, 'input.pdf') };
    try {
      await writeFile(job.input, copy);
      for (const convert of this.#converters(found, copy)) {
        try {
          await convert(job);
          return await readPdf(job.output);
        } catch (error) {
          if (signal.aborted || error instanceof OfficeCleanupError) throw error;
          reporter.emit('warn', errorMessage(error));
        }
      }
      // The program may have been uninstalled.
      probes[kind].invalidate();
      return undefined;
    } finally {
      // This also removes what a crashed run left behind.
      await rm(jobsDir, { recursive: true, force: true }).catch(() => undefined);
    }
  }

  *#converters({ progId, soffice }: ProbeResult, copy: Uint8Array): Generator<Converter> {
    const { automation } = this.#deps.tools;
    if (progId && automation) yield (job) => this.#automate(automation, progId, job);
    if (soffice && !isMisreadByLibreOffice(copy)) yield (job) => this.#runLibreOffice(soffice, job);
  }

  async #automate(automation: OfficeAutomation, progId: string, job: Job): Promise<void> {
    const { reaper } = this.#deps;
    const exe = AUTOMATED_EXES[progId]!;
    const before = reaper.listAutomationProcesses(exe);
    const startedAtMs = Date.now();
    try {
      await this.#run(automation.convert({ ...job, progId }), { signal: job.signal });
    } finally {
      await reaper.reapAfterConversion({ before, startedAtMs, exe });
    }
  }

  async #runLibreOffice(soffice: string, { input, dir, signal }: Job): Promise<void> {
    const profileDir = join(this.#deps.tempRoot, 'profile');
    await prepareProfile(profileDir);
    // A killed converter can't remove its temporary files, so they go into the job's folder.
    const env = { ...process.env, TMPDIR: dir, TMP: dir, TEMP: dir };
    await this.#run(sofficeCommand(soffice, profileDir, input), { signal, env, isGuarded: true });
  }

  async #run(command: Command, options: RunOptions): Promise<void> {
    const { code, stderr } = await this.#deps.runner.runOfficeProcess(command, { ...options, phase: 'conversion' });
    if (code !== 0) throw new Error(`${command[0]} 退出码 ${code}: ${stderr.trim().slice(0, 500)}`);
  }
}

/** Returns undefined if the file is too large, or if it changed: its PDF would be cached under the wrong version. */
async function readVersion({ inputPath, mtimeMs }: DocumentVersion): Promise<Buffer | undefined> {
  if ((await stat(inputPath)).size > MAX_BINARY_PREVIEW_BYTES) return undefined;
  const document = await readFile(inputPath);
  return (await stat(inputPath)).mtimeMs === mtimeMs ? document : undefined;
}

async function readPdf(path: string): Promise<Buffer> {
  if ((await stat(path)).size > MAX_BINARY_PREVIEW_BYTES) throw new Error('The PDF is too large for a preview');
  const pdf = await readFile(path);
  if (!pdf.subarray(-1024).includes('%%EOF')) throw new Error('The converter wrote an incomplete PDF');
  return pdf;
}
