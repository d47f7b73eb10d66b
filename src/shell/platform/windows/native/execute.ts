import { shareForeground } from './foreground.ts';
import { loadKoffi, windowsLibrary } from './library.ts';

const ole32 = windowsLibrary('ole32.dll', { CoInitializeEx: 'int32_t (void *reserved, uint32_t flags)' });
const shell32 = windowsLibrary(
  'shell32.dll',
  { ShellExecuteExW: 'int32_t (_Inout_ ExecuteInfo *info)' },
  {
    ExecuteInfo: {
      size: 'uint32_t',
      flags: 'uint32_t',
      window: 'intptr_t',
      verb: 'str16',
      file: 'str16',
      parameters: 'str16',
      folder: 'str16',
      show: 'int32_t',
      instance: 'intptr_t',
      idList: 'void *',
      className: 'str16',
      classKey: 'intptr_t',
      hotKey: 'uint32_t',
      icon: 'intptr_t',
      process: 'intptr_t',
    },
  },
);
const kernel32 = windowsLibrary('kernel32.dll', {
  GetLastError: 'uint32_t ()',
  GetProcessId: 'uint32_t (intptr_t process)',
  WaitForSingleObject: 'uint32_t (intptr_t handle, uint32_t timeoutMs)',
  GetExitCodeProcess: 'int32_t (intptr_t process, _Out_ uint32_t *code)',
  CloseHandle: 'int32_t (intptr_t handle)',
});

const APARTMENT_THREADED = 2;
/** Returns the process, waits until it has started, and shows no error messages. */
const [KEEP_PROCESS, WAIT_FOR_START, NO_MESSAGES] = [0x40, 0x100, 0x400];
const SHOW_NORMAL = 1;
const FOREVER = 0xffffffff;

export interface Execution {
  /** A program, document, folder or URL. */
  file: string;
  /** Written as on a command line. */
  parameters?: string;
  /** Shows the elevation prompt first. */
  isElevated?: boolean;
  waitsForExit?: boolean;
}

export interface ExecutionResult {
  /** 0, or the number of a Windows error. */
  code: number;
  /** Absent if a program that was already running took over. */
  pid?: number;
  /** Only if it was waited for. */
  exitCode?: number;
}

/** Opens a file as a double click does. Blocks its thread, for as long as the user takes to answer a prompt. */
export function execute({ file, parameters, isElevated, waitsForExit }: Execution): ExecutionResult {
  // Otherwise the program, or the elevation prompt, may open behind the browser's window.
  shareForeground();
  // Some programs are started through COM.
  ole32.CoInitializeEx(null, APARTMENT_THREADED);
  const { ShellExecuteExW } = shell32;
  const info = {
    size: loadKoffi().sizeof('ExecuteInfo'),
    flags: KEEP_PROCESS | WAIT_FOR_START | NO_MESSAGES,
    verb: isElevated ? 'runas' : null,
    file,
    parameters: parameters ?? null,
    show: SHOW_NORMAL,
    process: 0,
  };
  if (!ShellExecuteExW(info)) return { code: kernel32.GetLastError() as number };
  if (!info.process) return { code: 0 };
  const exitCode: [number] = [0];
  if (waitsForExit) {
    kernel32.WaitForSingleObject(info.process, FOREVER);
    kernel32.GetExitCodeProcess(info.process, exitCode);
  }
  const pid = (kernel32.GetProcessId(info.process) as number) || undefined;
  kernel32.CloseHandle(info.process);
  return { code: 0, pid, ...(waitsForExit && { exitCode: exitCode[0] }) };
}
