import { win32 } from 'node:path';
import type { OfficeTools } from '../office.ts';
import { readText } from './native/registry.ts';
import { convertScript, enumScript } from './office-scripts.ts';
import { encodedPowershellArgs } from './powershell.ts';
import { isAlive, killTreeArgs } from './processes.ts';

export function createWindowsOfficeTools(env: NodeJS.ProcessEnv): OfficeTools {
  const system = win32.join(env.SystemRoot || 'C:\\Windows', 'System32');
  const powershell = win32.join(system, 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  const taskkill = win32.join(system, 'taskkill.exe');
  const programFolders = [
    env.ProgramFiles,
    env['ProgramFiles(x86)'],
    env.LOCALAPPDATA && win32.join(env.LOCALAPPDATA, 'Program'),
  ];
  return {
    readRegistryText: (key, view) => readText(key, '', view),
    sofficePaths: programFolders.flatMap((folder) =>
      folder ? win32.join(folder, 'LibreOffice', 'program', 'soffice.exe') : [],
    ),
    childrenLeadGroups: false,
    treeKiller: { command: (pid) => [taskkill, killTreeArgs(pid)] },
    isAlive,
    automation: {
      convert: (job) => [powershell, encodedPowershellArgs(convertScript(job))],
      listProcesses: (imageName) => [powershell, encodedPowershellArgs(enumScript(imageName))],
      killTree: (pid) => [taskkill, ['/PID', String(pid), '/T', '/F']],
      sweep: (script, logPath) => [
        powershell,
        ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-File', script, '-LogPath', logPath],
      ],
    },
  };
}
