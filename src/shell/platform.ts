import type { PlatformPath } from 'node:path';
import type { AutoLaunch } from './platform/auto-launch.ts';
import type { InstallerLaunch } from './platform/installer.ts';
import type { SlideAutomation } from './platform/office.ts';
import type { DesktopPresence, PresenceOptions } from './platform/presence.ts';
import type { StartProxyLogin } from './platform/proxy-login.ts';
import type { Registry } from './platform/registry.ts';
import type { RuntimeLayouts } from './platform/runtimes.ts';

export interface ProcessEntry {
  pid: number;
  ppid: number;
  exe: string;
  cmd: string;
}

/** Platform-specific terminal support. */
export interface TerminalTools {
  resolveWorkspaceShell(): { program: string; args: string[] };
  /** Returns another path of a folder that the shell can't work in, if it has one. It ends with `release`. */
  mountFolder?(folder: string): Promise<{ path: string; release(): void } | undefined>;
  /** Reads the system's persisted PATH; empty on platforms that have none. */
  readStoredPath(): string;
  /** Common install folders of tools. They may not exist. */
  wellKnownToolDirs: string[];
  /** Scripts that emulate familiar commands from other platforms, by file name. */
  aliases: Record<string, string>;
  variables: Record<string, string>;
  /** Whether the shell has started a program that still runs. */
  hasProcessChildren(shellPid: number): boolean;
  /** Kills the shell's child processes. Absent where Ctrl-C already does that. */
  interruptProcessChildren?(shellPid: number): void;
}

/** Everything that differs between operating systems, chosen once at start. */
export interface Platform {
  readonly kind: 'windows' | 'linux';
  readonly path: PlatformPath;
  /** The parent of the data directory. */
  readonly appDataDir: string;
  /** The user's "Documents", which may move while the application runs. */
  documentsDir(): string;
  /** Where a browser keeps its cache; by default in its profile. */
  browserCacheDir?(profileDir: string): string;
  /** Adds the platform's extension: "node" becomes "node.exe" on Windows. */
  executable(name: string): string;
  /** The address of a private local channel: a named pipe or a socket file. */
  pipePath(key: string): string;

  /** Whether children must be spawned as process group leaders for `killTree` to find their descendants. */
  readonly childrenLeadGroups: boolean;
  /** Kills a process and its descendants. Never rejects. */
  killTree(pid: number): Promise<void>;
  listProcesses(...imageNames: string[]): Promise<ProcessEntry[]>;
  isAlive(pid: number): boolean;
  /** Ends what still runs from deleted files under `root`, and returns what it did. Absent if files never lock. */
  reapSoftdeleteHolders?(root: string): Promise<string>;
  /** Runs a program behind the elevation prompt. Resolves to false if the user declines or the program fails. */
  runElevated?(program: string, argument: string): Promise<boolean>;
  /** The native handle of a process's main window, in decimal. */
  windowHandle?(pid: number): Promise<string | undefined>;

  readonly terminal: TerminalTools;

  /** The runtimes bundled for the agent. */
  readonly runtimes: RuntimeLayouts;
  /** Extracts a ZIP or gzipped tar archive into an existing folder, stripping `outerFolders` leading folders. */
  unpack(archive: string, folder: string, outerFolders: number, signal: AbortSignal): Promise<void>;

  /** Absent on platforms without COM. */
  readonly slideAutomation?: SlideAutomation;

  /** Prevents automatic sleep until the signal aborts. Rejects if that fails or ends early. */
  preventSleep(signal: AbortSignal): Promise<void>;

  /** Whether a process's working directory is locked against deletion and renaming. */
  readonly holdsWorkingFolders: boolean;

  /** Encrypts for the current OS user. Rejects if encryption is unavailable. */
  protect(plain: string): Promise<string>;
  unprotect(sealed: string): Promise<string>;
  /** Absent on platforms that store secrets in files. */
  readonly registry?: Registry;

  machineId(): Promise<string>;
  /** The computer's model name, or an empty string if the system reports none. Never rejects. */
  systemModel(): Promise<string>;
  /** The certificates that the system trusts, in PEM. */
  systemCertificates(): Promise<string[]>;
  /** Returns the system's proxy for the URL, or undefined for a direct connection. */
  systemProxy(url: string): Promise<string | undefined>;
  /** The hosts that the system connects to directly, in the form of the variable NO_PROXY. */
  systemNoProxy(): string;
  /** Absent where the system has no logins for proxies. */
  readonly startProxyLogin?: StartProxyLogin;

  /**
   * Starts the installer detached, elevated if necessary. Resolves with its process id, or undefined if the system
   * doesn't tell it.
   */
  launchInstaller(launch: InstallerLaunch): Promise<number | undefined>;

  readonly autoLaunch: AutoLaunch;

  /** Shows the tray icon and enables notifications. */
  openPresence(options: PresenceOptions): DesktopPresence;

  /** Shows a message and waits until the user closes it. */
  showError(title: string, text: string): Promise<void>;
  openPath(path: string): Promise<void>;
  /** Opens the file manager at the file's folder. */
  showInFolder(path: string): Promise<void>;
  /** Makes programs open a file with the care that they take with downloads. Absent where none of them looks. */
  markFromWeb?(path: string): Promise<void>;
  /** Whether a file has such a mark, from whatever program. */
  isFromWeb?(path: string): Promise<boolean>;
  /**
   * Puts another file in the place of one, which keeps its permissions and encryption, and becomes `backup`. If that fails,
   * renaming the other file completes it. Absent where a file's mode is enough.
   */
  replaceFile?(path: string, replacement: string, backup?: string): Promise<void>;
  /** Moves a file to the system's trash. Where there is none, the user is asked whether to delete it for good. */
  trash(path: string): Promise<void>;
  openExternal(url: string): Promise<void>;
  /** Lets the browser bring its window to the front. Absent where it always may. */
  shareForeground?(): void;
  /** Brings a process's window to the front, which the browser can't do from another virtual desktop. Never rejects. */
  activateWindow?(pid: number): Promise<void>;
  /** The name by which the desktop keeps the application's windows apart from the browser's. */
  readonly windowClass?: string;
  /** The room for the title bar that is added to a window's bounds. Absent where they contain it. */
  readonly titleBarHeight?: number;
  /** Shows a folder dialog, in front of the process's window if one is given. Returns null if it is cancelled. */
  selectDirectory(startPath?: string, windowPid?: number): Promise<string | null>;
  /** Shows a file dialog in the same way. Returns an empty list if it is cancelled. */
  selectFiles(startPath?: string, windowPid?: number): Promise<string[]>;
  /** Lists the file system roots. */
  listDrives(): Promise<string[]>;
  writeClipboardText(text: string): Promise<void>;
  /** The helper program that shows the system's share panel, if the platform has one. */
  readonly sharePanel?: string;
}
