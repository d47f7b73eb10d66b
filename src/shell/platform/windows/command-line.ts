import { systemProgram } from './system-program.ts';

/** Joins arguments to a command line, quoted according to the Windows parsing rules. */
export function quoteArguments(args: string[]): string {
  return args.map(quoteArgument).join(' ');
}

function quoteArgument(argument: string): string {
  return `"${argument.replaceAll(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`;
}

/**
 * Node is a console program, so Windows would open a console window for it. A headless console host shows none, but virus
 * scanners distrust it. A release has a program of its own, which needs neither that nor a script.
 */
export function withoutConsole(launch: string[]): string[] {
  if (launch.length === 1) return launch;
  return [systemProgram('System32\\conhost.exe'), '--headless', ...launch];
}
