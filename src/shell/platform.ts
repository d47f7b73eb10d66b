import type { PlatformPath } from 'node:path';
import type { AutoLaunch } from './platform/auto-launch.ts';
import type { InstallerLaunch } from './platform/installer.ts';
import type { DesktopPresence, PresenceOptions } from './platform/presence.ts';
import type { RuntimeLayouts } from './platform/runtimes.ts';

export interface ProcessEntry {
  pid: number;
  ppid: number;
  exe: string;
  cmd: string;
}

/** What a terminal needs of the system. */
export interface TerminalTools {
  resolveWorkspaceShell(): { program: string; args: string[] };
  /** The search path as the system keeps it now; empty where only running processes have one. */
  readStoredPath(): Promise<string>;
  /** Where the usual tools lie, whether they are installed or not. */
  wellKnownToolDirs: string[];
  /** Scripts for commands that users know from elsewhere, by file name. */
  aliases: Record<string, string>;
  variables: Record<string, string>;
  /** Ends what runs in a shell; absent where the shell does it when it reads Ctrl-C. */
  interruptProcessChildren?(shellPid: number): void;
}

/** Everything that differs between operating systems, chosen once at start. */
export interface Platform {
  readonly kind: 'windows' | 'linux';
  /** The path rules of this system. */
  readonly path: PlatformPath;
  /** Folder under which the data directory lies. */
  readonly appDataDir: string;
  readonly documentsDir: string;
  /** "node" as the file is called here: "node.exe" on Windows. */
  executable(name: string): string;
  /** The address of a private local channel: a named pipe or a socket file. */
  pipePath(key: string): string;

  /** Whether children must be started as leaders of a group, by which `killTree` finds all they started. */
  readonly childrenLeadGroups: boolean;
  /** Ends a process and everything it started. Never fails. */
  killTree(pid: number): Promise<void>;
  listProcesses(...imageNames: string[]): Promise<ProcessEntry[]>;
  isAlive(pid: number): boolean;

  readonly terminal: TerminalTools;

  /** The runtimes that an installation carries for the agent. */
  readonly runtimes: RuntimeLayouts;
  /** Unpacks a ZIP or gzipped tar archive into an existing folder, without so many of its outer folders. */
  unpack(archive: string, folder: string, outerFolders: number, signal: AbortSignal): Promise<void>;

  /** Runs until its input ends; until then the computer doesn't fall asleep by itself. */
  readonly sleepBlocker: readonly [command: string, ...args: string[]];

  /** Whether a folder can't be deleted or renamed while a process has it as its working folder. */
  readonly holdsWorkingFolders: boolean;

  /** Encryption bound to the system's user; fails when it is unavailable. */
  protect(plain: string): Promise<string>;
  unprotect(sealed: string): Promise<string>;
  /** Runs the registry tool; absent where secrets lie in files. */
  readonly registry?: (args: string[]) => Promise<{ code: number; stdout: string; stderr: string }>;

  machineId(): Promise<string>;
  /** The certificates that the system trusts, in PEM. */
  systemCertificates(): Promise<string[]>;
  /** The address of the proxy that the system is set to use for this URL; undefined for a straight connection. */
  systemProxy(url: string): Promise<string | undefined>;

  /** Ends when the installer has started; it goes on by itself, with the rights that it needs. */
  launchInstaller(launch: InstallerLaunch): Promise<void>;

  readonly autoLaunch: AutoLaunch;

  /** Shows the application's icon in the notification area, and from then on its notifications. */
  openPresence(options: PresenceOptions): DesktopPresence;

  openPath(path: string): Promise<void>;
  openExternal(url: string): Promise<void>;
  /** The folder picked in a system dialog, or null when it was closed. */
  selectDirectory(startPath?: string): Promise<string | null>;
  /** The files picked in a system dialog; none when it was closed. */
  selectFiles(startPath?: string): Promise<string[]>;
  /** The roots from which every local file is reached. */
  listDrives(): Promise<string[]>;
  /** The files copied in a file manager, as addresses one a line; empty when there are none. */
  readClipboardUriList(): Promise<string>;
  /** The helper program that shows the system's share panel; absent where there is no panel. */
  readonly sharePanel?: string;
}
