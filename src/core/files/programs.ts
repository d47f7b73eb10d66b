import { open } from 'node:fs/promises';
import { realPath } from '#core/base';

/** Files that the system runs when they are opened, or that make it run something. */
const PROGRAM_EXTENSIONS = new Set(
  [
    'appinstaller application appref-ms appx appxbundle bat chm cmd com cpl diagcab exe gadget hlp hta inf ins jar jnlp',
    'js jse library-ms lnk msc msi msix msixbundle msp msu pif pl ps1 psc1 py pyc pyw pyz pyzw rb reg scf scr sct',
    'searchconnector-ms settingcontent-ms url vb vbe vbs website ws wsc wsf wsh xll',
    'appimage bash csh desktop fish ksh run sh zsh',
  ].flatMap((line) => line.split(' ')),
);

/** Linux also runs files with any name that begin with one of these. */
const PROGRAM_STARTS = ['\x7fELF', '#!'];

/** Whether the system might run the file instead of showing it. */
export async function mayRun(path: string): Promise<boolean> {
  const target = await realPath(path);
  if ([path, target].some((name) => PROGRAM_EXTENSIONS.has(extensionOf(name)))) return true;
  const isPosix = path.startsWith('/');
  return isPosix && startsLikeProgram(target).catch(() => true);
}

function extensionOf(path: string): string {
  // Windows ignores dots and blanks at the end of a name.
  const name = path.replace(/[. ]+$/, '');
  return name.slice(name.lastIndexOf('.') + 1).toLowerCase();
}

async function startsLikeProgram(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4));
    const start = buffer.toString('latin1', 0, bytesRead);
    return PROGRAM_STARTS.some((program) => start.startsWith(program));
  } finally {
    await file.close();
  }
}
