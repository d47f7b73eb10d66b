import type { OfficeKind } from '#shared/files/office-messages';

export type Command = [executable: string, args: string[]];

export interface AutomationJob {
  progId: string;
  kind: OfficeKind;
  input: string;
  output: string;
}

export interface AutomationProcess {
  pid: number;
  /** In milliseconds since 1970. */
  createdAt: number;
  commandLine: string;
  /** Whether it shows a window, so that the user may be working in it. */
  hasWindow: boolean;
}

/** Drives Word, PowerPoint and WPS, and cleans up after them. */
export interface OfficeAutomation {
  convert(job: AutomationJob): Command;
  listProcesses(imageName: string): AutomationProcess[];
}

/** Has the local office application edit a presentation. */
export interface SlideAutomation {
  /** Reads a job file, edits the presentation that it names, and writes a result file. */
  script: string;
  command(scriptPath: string, jobPath: string): Command;
  /** For a job, if the user's own temporary folder won't do. */
  spareTempFolders: string[];
}

/** The platform's part of document conversion. It is apart from `Platform` because only a worker thread uses it. */
export interface OfficeTools {
  /** Reads the default text of a registry key as 64-bit or 32-bit programs see it. Returns undefined if it has none. */
  readRegistryText(key: string, view: '64' | '32'): string | undefined;
  /** Where LibreOffice's program may be, in order of preference. */
  readonly sofficePaths: string[];
  /** See `Platform.childrenLeadGroups`. */
  readonly childrenLeadGroups: boolean;
  /** Kills a process and its descendants. Never rejects. */
  killTree(pid: number): Promise<void>;
  isAlive(pid: number): boolean;
  /** Absent on platforms without COM. */
  readonly automation?: OfficeAutomation;
}
