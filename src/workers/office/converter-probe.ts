import { stat } from 'node:fs/promises';
import { measureAsync } from '#core/base';
import type { OfficeKind } from '#shared/files/office-messages';
import { singleFlight } from '#shared/lib/async';
import { errorCode, errorMessage } from '#shared/lib/errors';
import type { OfficeTools } from '#shell/platform/office';
import type { Reporter } from './reporter.ts';

interface Candidate {
  /** A registry key, and whether 64-bit or 32-bit programs see it. */
  key: string;
  view: '64' | '32';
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
  tools: Pick<OfficeTools, 'readRegistryText'>;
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
    { key: `HKLM\\${subKey}`, view: '64', progId },
    { key: `HKLM\\${subKey}`, view: '32', progId },
    { key: `HKCU\\${subKey}`, view: '64', progId },
  ];
}

export function defaultConverterProbe(
  kind: OfficeKind,
  tools: Pick<OfficeTools, 'readRegistryText' | 'sofficePaths'>,
  reporter: Reporter,
): OfficeConverterProbe {
  const { office, wpsExe, wpsId } = PROGRAMS[kind];
  const candidates: Candidate[] = [
    ...office,
    ...appPaths(wpsExe, wpsId),
    { key: `HKLM\\SOFTWARE\\Classes\\${wpsId}`, view: '64', progId: wpsId, registration: true },
    ...(kind === 'docx' ? appPaths('soffice.exe') : []),
  ];
  const defaultPaths = kind === 'docx' ? tools.sofficePaths : [];
  return new OfficeConverterProbe({ candidates, defaultPaths, tools, reporter });
}

/** Finds the installed programs that can make a PDF. */
export class OfficeConverterProbe {
  readonly #options: ProbeOptions;
  #cached: { result: ProbeResult; until: number } | undefined;
  readonly #renew = singleFlight(async () => {
    const result = await measureAsync('office.detect', () => this.#query());
    if (result.errors) this.#options.reporter.emit('warn', `probe-error errors=${result.errors.join('; ')}`);
    this.#cached = { result, until: performance.now() + (result.errors ? RETRY_MS : TTL_MS) };
    return result;
  });

  constructor(options: ProbeOptions) {
    this.#options = options;
  }

  /** Never rejects. */
  async probe(): Promise<ProbeResult> {
    if (this.#cached && performance.now() < this.#cached.until) return this.#cached.result;
    return this.#renew();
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
    const readText = ({ key, view }: Candidate) => {
      try {
        return this.#options.tools.readRegistryText(key, view);
      } catch (error) {
        errors.push(`${key}: ${errorMessage(error)}`);
        return undefined;
      }
    };
    let progId: string | undefined;
    let soffice: string | undefined;

    for (const candidate of this.#options.candidates) {
      if (candidate.progId ? progId : soffice) continue;
      const value = readText(candidate);
      if (value === undefined) continue;

      const path = value.trim().replaceAll(/^"|"$/g, '');
      const product = candidate.progId?.split('.')[0]!.toLowerCase() ?? '';
      if (!(candidate.registration ? value.toLowerCase().includes(product) : await isFile(path))) continue;
      if (candidate.progId) progId = candidate.progId;
      else soffice = path;
    }
    for (const path of this.#options.defaultPaths) {
      if (!soffice && (await isFile(path))) soffice = path;
    }
    if (progId || soffice) return { status: 'found', progId, soffice };
    return errors.length > 0 ? { status: 'error', errors } : { status: 'missing' };
  }
}
