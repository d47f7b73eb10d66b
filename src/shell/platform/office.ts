import type { OfficeKind } from '#shared/files/office-messages';

export interface RegistryLocation {
  hive: 'HKLM' | 'HKCU';
  subKey: string;
  view: '64' | '32';
}

/** `code` is a Windows error number, or else -1 or the query's exit code. */
export type RegistryRead =
  | { status: 'found'; code: 0; value: string; type: number }
  | { status: 'missing'; code: 2 }
  | { status: 'error'; code: number; message: string };

export const REGISTRY_QUERY_TIMEOUT_MS = 2000;
export const REGISTRY_TIMED_OUT = { status: 'error', code: 1460, message: '注册表查询等待超时' } as const;

export type Command = [executable: string, args: string[]];

export interface AutomationJob {
  progId: string;
  kind: OfficeKind;
  input: string;
  output: string;
}

/** Commands that drive Word, PowerPoint and WPS, and clean up after them. */
export interface OfficeAutomation {
  convert(job: AutomationJob): Command;
  /** Prints a JSON array of `{ processId, parentProcessId, createdMs, commandLine }`. */
  listProcesses(imageName: string): Command;
  killTree(pid: number): Command;
  sweep(script: string, logPath: string): Command;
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
  /** Never rejects. */
  readRegistryDefaultValue(location: RegistryLocation): Promise<RegistryRead>;
  /** Where LibreOffice's program may be, in order of preference. */
  readonly sofficePaths: string[];
  /** See `Platform.childrenLeadGroups`. */
  readonly childrenLeadGroups: boolean;
  /** Kills a process and its descendants: either a command to run, or a function that needs no child process. */
  readonly treeKiller: { command(pid: number): Command } | { kill(pid: number): Promise<void> };
  isAlive(pid: number): boolean;
  /** Absent on platforms without COM. */
  readonly automation?: OfficeAutomation;
}
