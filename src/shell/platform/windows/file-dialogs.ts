import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import type { FileDialogOptions } from './native/file-dialog.ts';
import { startHelper } from './start-helper.ts';

/** Shows a file dialog in front of the process's window, in a process of its own, as the shell's extensions may crash it. */
export async function openFileDialog(options: FileDialogOptions, windowPid?: number): Promise<string[]> {
  const helper = startHelper({ dialog: { ...options, windowPid } });
  const [output, errors] = await Promise.all([text(helper.stdout), text(helper.stderr), once(helper, 'exit')]);
  if (!output) throw new Error(errors.trim() || `the file dialog ended with code ${helper.exitCode}`);
  return JSON.parse(output) as string[];
}
