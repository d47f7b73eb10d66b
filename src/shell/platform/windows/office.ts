/*
 * Assembles the Office tools for Windows from environment variables, the registry reader, the
 * process helpers and the PowerShell conversion script. Conversion yields just a program and its
 * arguments, which the caller has to run.
 */
import { win32 } from 'node:path';
import type { OfficeTools } from '../office.ts';
import { readText } from './native/registry.ts';
import { convertScript } from './office-scripts.ts';
import { encodedPowershellArgs, powershellProgram } from './powershell.ts';
import { isAlive, killTree, listOfficeProcesses } from './processes.ts';

export function createWindowsOfficeTools(env: NodeJS.ProcessEnv): OfficeTools {
  // Any of these may be unset. The check before the join is needed because joining undefined
  // throws, and unset folders are dropped below.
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
    killTree,
    isAlive,
    automation: {
      convert: (job) => [powershellProgram(env), encodedPowershellArgs(convertScript(job))],
      listProcesses: listOfficeProcesses,
    },
  };
}
