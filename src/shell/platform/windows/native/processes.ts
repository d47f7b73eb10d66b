import { windowsLibrary } from './library.ts';

const kernel32 = windowsLibrary('kernel32.dll', {
  CreateToolhelp32Snapshot: 'intptr_t (uint32_t flags, uint32_t pid)',
  Process32FirstW: 'int32_t (intptr_t snapshot, _Inout_ uint8_t *entry)',
  Process32NextW: 'int32_t (intptr_t snapshot, _Inout_ uint8_t *entry)',
  OpenProcess: 'intptr_t (uint32_t access, int32_t inherit, uint32_t pid)',
  GetProcessTimes:
    'int32_t (intptr_t process, _Out_ uint64_t *created, _Out_ uint64_t *ended, _Out_ uint64_t *kernel, _Out_ uint64_t *user)',
  QueryFullProcessImageNameW:
    'int32_t (intptr_t process, uint32_t flags, _Out_ uint8_t *path, _Inout_ uint32_t *length)',
  ReadProcessMemory: 'int32_t (intptr_t process, uint64_t address, _Out_ uint8_t *data, size_t size, void *read)',
  TerminateProcess: 'int32_t (intptr_t process, uint32_t code)',
  WaitForSingleObject: 'uint32_t (intptr_t handle, uint32_t timeoutMs)',
  CloseHandle: 'int32_t (intptr_t handle)',
});
const ntdll = windowsLibrary('ntdll.dll', {
  NtQueryInformationProcess:
    'int32_t (intptr_t process, uint32_t kind, _Out_ uint8_t *data, uint32_t size, void *returned)',
});

const SNAPSHOT_PROCESSES = 2;
/** The layout of PROCESSENTRY32W in a 64-bit process. */
const ENTRY = { size: 568, pid: 8, parent: 32, name: 44 };

const MAX_PATH_LENGTH = 32_768;
const TERMINATE = 0x1;
const READ_MEMORY = 0x10;
const QUERY = 0x1000;
const WAIT = 0x10_0000;
const STILL_RUNNING = 258;

/** Where a 64-bit process keeps its command line: in the parameters that its environment block points to. */
const BASIC_INFORMATION = { kind: 0, size: 48, environment: 8 };
const PARAMETERS_IN_ENVIRONMENT = 0x20n;
const COMMAND_LINE_IN_PARAMETERS = 0x70n;

/** File times count from 1601, in units of 100 ns. */
const UNIX_EPOCH_MS = 11_644_473_600_000;

export interface ListedProcess {
  pid: number;
  /** The id that its parent had, which another process may have now. */
  ppid: number;
  /** The program's file name. */
  name: string;
}

export function listAllProcesses(): ListedProcess[] {
  const snapshot = kernel32.CreateToolhelp32Snapshot(SNAPSHOT_PROCESSES, 0) as number;
  const entry = Buffer.alloc(ENTRY.size);
  entry.writeUInt32LE(ENTRY.size);
  const found: ListedProcess[] = [];
  try {
    let hasMore = kernel32.Process32FirstW(snapshot, entry) as number;
    while (hasMore) {
      const name = entry.toString('utf16le', ENTRY.name).split('\0')[0]!;
      found.push({ pid: entry.readUInt32LE(ENTRY.pid), ppid: entry.readUInt32LE(ENTRY.parent), name });
      hasMore = kernel32.Process32NextW(snapshot, entry) as number;
    }
  } finally {
    kernel32.CloseHandle(snapshot);
  }
  if (found.length === 0) throw new Error('Windows 没有返回进程列表');
  return found;
}

/** A process that stays known by its id, which no other process gets before `close`. */
export class OpenProcess {
  readonly #handle: number;

  private constructor(handle: number) {
    this.#handle = handle;
  }

  /** Returns undefined if the process has ended or belongs to somebody else. */
  static open(pid: number, access: 'query' | 'read' | 'terminate' = 'query'): OpenProcess | undefined {
    const rights = { query: QUERY, read: QUERY | READ_MEMORY, terminate: QUERY | TERMINATE | WAIT }[access];
    const handle = kernel32.OpenProcess(rights, 0, pid) as number;
    return handle ? new OpenProcess(handle) : undefined;
  }

  /** In milliseconds since 1970, with fractions. */
  get createdAt(): number {
    const created: [number | bigint] = [0];
    kernel32.GetProcessTimes(this.#handle, created, [0], [0], [0]);
    return Number(created[0]) / 10_000 - UNIX_EPOCH_MS;
  }

  /**
   * The program's path, or an empty string. The "device" form begins with the device's name instead of the drive, and
   * stays what it was at the start if the file is moved.
   */
  path(form: 'drive' | 'device' = 'drive'): string {
    const path = Buffer.allocUnsafe(MAX_PATH_LENGTH * 2);
    const length: [number] = [MAX_PATH_LENGTH];
    const isKnown = kernel32.QueryFullProcessImageNameW(
      this.#handle,
      form === 'device' ? 1 : 0,
      path,
      length,
    ) as number;
    return isKnown ? path.toString('utf16le', 0, length[0] * 2) : '';
  }

  /** Needs the access "read". Returns an empty string if the process doesn't tell. */
  commandLine(): string {
    const { kind, size, environment } = BASIC_INFORMATION;
    const information = Buffer.alloc(size);
    if (ntdll.NtQueryInformationProcess(this.#handle, kind, information, size, null) !== 0) return '';
    const parameters = this.#read(information.readBigUInt64LE(environment) + PARAMETERS_IN_ENVIRONMENT, 8);
    const text = parameters && this.#read(parameters.readBigUInt64LE() + COMMAND_LINE_IN_PARAMETERS, 16);
    return (text && this.#read(text.readBigUInt64LE(8), text.readUInt16LE())?.toString('utf16le')) ?? '';
  }

  /** Needs the access "terminate", as does `hasEnded`. */
  terminate(): void {
    kernel32.TerminateProcess(this.#handle, 1);
  }

  get hasEnded(): boolean {
    return kernel32.WaitForSingleObject(this.#handle, 0) !== STILL_RUNNING;
  }

  close(): void {
    kernel32.CloseHandle(this.#handle);
  }

  #read(address: bigint, size: number): Buffer | undefined {
    const data = Buffer.alloc(size);
    return kernel32.ReadProcessMemory(this.#handle, address, data, size, null) ? data : undefined;
  }
}
