import { stat } from 'node:fs/promises';
import { measureAsync } from '#core/base';
import type { OfficeKind } from '#shared/files/office-messages';
import { withTimeout } from '#shared/lib/async';
import { errorCode, errorMessage } from '#shared/lib/errors';
import {
  type OfficeTools,
  REGISTRY_QUERY_TIMEOUT_MS,
  REGISTRY_TIMED_OUT,
  type RegistryLocation,
  type RegistryRead,
} from '#shell/platform/office';
import type { Reporter } from './reporter.ts';

interface Candidate extends RegistryLocation {
  /** Absent for LibreOffice. */
  progId?: string;
  /** The key is the ProgID's class registration, so its value is a name instead of a path. */
  registration?: true;
}

export interface ProbeResult {
  status: 'found' | 'missing' | 'error';
  progId?: string;
  soffice?: string;
  errors?: string[];
}

interface ProbeOptions {
  candidates: Candidate[];
  defaultPaths: string[];
  tools: Pick<OfficeTools, 'readRegistryDefaultValue'>;
  reporter: Reporter;
}

const TTL_MS = 60_000;
const RETRY_MS = 10_000;

const PROGRAMS = {
  docx: { office: appPaths('winword.exe', 'Word.Application'), wpsExe: 'wps.exe', wpsId: 'KWps.Application' },
  pptx: { office: appPaths('POWERPNT.EXE', 'PowerPoint.Application'), wpsExe: 'wpp.exe', wpsId: 'KWPP.Application' },
};

function appPaths(executable: string, progId?: string): Candidate[] {
  const subKey = `SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\App Paths\\${executable}`;
  return [
    { hive: 'HKLM', view: '64', subKey, progId },
    { hive: 'HKLM', view: '32', subKey, progId },
    { hive: 'HKCU', view: '64', subKey, progId },
  ];
}

export function defaultConverterProbe(
  kind: OfficeKind,
  tools: Pick<OfficeTools, 'readRegistryDefaultValue' | 'sofficePaths'>,
  reporter: Reporter,
): OfficeConverterProbe {
  const { office, wpsExe, wpsId } = PROGRAMS[kind];
  const candidates: Candidate[] = [
    ...office,
    ...appPaths(wpsExe, wpsId),
    { hive: 'HKLM', view: '64', subKey: `SOFTWARE\\Classes\\${wpsId}`, progId: wpsId, registration: true },
    ...(kind === 'docx' ? appPaths('soffice.exe') : []),
  ];
  const defaultPaths = kind === 'docx' ? tools.sofficePaths : [];
  return new OfficeConverterProbe({ candidates, defaultPaths, tools, reporter });
}

/** Finds the installed programs that can make a PDF. */
export class OfficeConverterProbe {
  readonly #options: ProbeOptions;
  #cached: { result: ProbeResult; until: number } | undefined;
  #pending: Promise<ProbeResult> | undefined;
  /** A registry read that timed out but hasn't ended yet. */
  #activeRead: Promise<unknown> | undefined;

  constructor(options: ProbeOptions) {
    this.#options = options;
  }

  /**
   * Never rejects. A query can take seconds, so an expired answer is returned while the next one is found. If its program
   * is gone, the conversion fails and calls `invalidate`.
   */
  async probe(): Promise<ProbeResult> {
    const last = this.#cached;
    if (last && performance.now() < last.until) return last.result;
    this.#pending ??= measureAsync('office.detect', () => this.#query()).then((result) => {
      if (result.errors) this.#options.reporter.emit('warn', `probe-error errors=${result.errors.join('; ')}`);
      const release = () => {
        this.#cached = { result, until: performance.now() + (result.errors ? RETRY_MS : TTL_MS) };
        this.#pending = this.#activeRead = undefined;
      };
      // While a query process hangs, starting another would only add to the problem.
      if (this.#activeRead) void this.#activeRead.then(release);
      else release();
      return result;
    });
    return last && !last.result.errors ? last.result : this.#pending;
  }

  /** An error is still kept until its retry time. */
  invalidate(): void {
    if (!this.#cached?.result.errors) this.#cached = undefined;
  }

  async #query(): Promise<ProbeResult> {
    const errors: string[] = [];
    const isFile = (path: string) =>
      stat(path).then(
        (found) => found.isFile(),
        (error: unknown) => {
          if (!['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) errors.push(errorMessage(error));
          return false;
        },
      );
    let progId: string | undefined;
    let soffice: string | undefined;

    for (const candidate of this.#options.candidates) {
      if (candidate.progId ? progId : soffice) continue;
      const reading = this.#read(candidate);
      this.#activeRead = reading;
      const read = await withTimeout(reading, REGISTRY_QUERY_TIMEOUT_MS, () => REGISTRY_TIMED_OUT);
      const failure = `${candidate.subKey}: ${read.code}`;
      if (read.code === REGISTRY_TIMED_OUT.code) return { status: 'error', errors: [failure] };
      this.#activeRead = undefined;
      if (read.status === 'error') errors.push(failure);
      if (read.status !== 'found') continue;

      const path = read.value.trim().replaceAll(/^"|"$/g, '');
      const product = candidate.progId?.split('.')[0]!.toLowerCase() ?? '';
      if (!(candidate.registration ? read.value.toLowerCase().includes(product) : await isFile(path))) continue;
      if (candidate.progId) progId = candidate.progId;
      else soffice = path;
    }
    for (const path of this.#options.defaultPaths) {
      if (!soffice && (await isFile(path))) soffice = path;
    }
    if (progId || soffice) return { status: 'found', progId, soffice };
    return errors.length > 0 ? { status: 'error', errors } : { status: 'missing' };
  }

  async #read(location: Candidate): Promise<RegistryRead> {
    const { tools, reporter } = this.#options;
    const startedAt = performance.now();
    const report = reporter.reportOfficeOperation('process', `${location.hive}\\${location.subKey} (${location.view})`);
    const read = await tools.readRegistryDefaultValue(location);
    const valueType = read.status === 'found' ? read.type : null;
    const elapsedMs = Math.round(performance.now() - startedAt);
    report('end', JSON.stringify({ ...location, code: read.code, valueType, elapsedMs }));
    return read;
  }
}
