import { systemProgram } from './system-program.ts';

export function powershellProgram(env?: NodeJS.ProcessEnv): string {
  return systemProgram('System32\\WindowsPowerShell\\v1.0\\powershell.exe', env);
}

/** Quotes a PowerShell string literal. Four typographic quotes also end a literal, so they are escaped too. */
export function psLiteral(text: string): string {
  return `'${text.replaceAll(/['\u2018\u2019\u201a\u201b]/g, '$&$&')}'`;
}

/** For multi-line scripts, whose quotes would not survive the command line. */
export function encodedPowershellArgs(script: string): string[] {
  const encoded = Buffer.from(script, 'utf16le').toString('base64');
  // Without the format, PowerShell writes the errors of an encoded command as XML.
  const format = ['-OutputFormat', 'Text'];
  return ['-NoProfile', '-STA', '-NonInteractive', ...format, '-EncodedCommand', encoded];
}

/** Runs a script file. "-File" would fail where a policy allows only signed scripts. */
export function powershellFileArgs(file: string, parameters: Record<string, string>): string[] {
  const named = Object.entries(parameters).map(([name, value]) => `-${name} ${psLiteral(value)}`);
  const script = `& ([ScriptBlock]::Create([IO.File]::ReadAllText(${psLiteral(file)}))) ${named.join(' ')}`;
  return ['-NoProfile', '-STA', '-NonInteractive', '-Command', script];
}
