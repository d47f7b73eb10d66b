import { shareForeground } from './foreground.ts';
import { windowsLibrary } from './library.ts';

const shell32 = windowsLibrary(
  'shell32.dll',
  { SHFileOperationW: 'int32_t (_Inout_ FileOperation *operation)' },
  {
    FileOperation: {
      window: 'intptr_t',
      action: 'uint32_t',
      from: 'str16',
      to: 'str16',
      flags: 'uint16_t',
      isAborted: 'int32_t',
      names: 'void *',
      title: 'str16',
    },
  },
);
const DELETE = 3;
/** Asks only before a file is deleted for good, because its drive has no recycle bin or the file is too large for it. */
const FLAGS = { noProgress: 0x4, noQuestions: 0x10, recycle: 0x40, askBeforeLoss: 0x4000 };

/** Moves a file to the recycle bin. Blocks its thread while the user is asked, and returns false if they refuse. */
export function recycle(path: string): boolean {
  const flags = Object.values(FLAGS).reduce((all, flag) => all | flag);
  // Otherwise the question may open behind the browser's window.
  shareForeground();
  // The paths form a list that ends with an empty one.
  const operation = { action: DELETE, from: `${path}\0`, flags, isAborted: 0 };
  const code = shell32.SHFileOperationW(operation) as number;
  // Comes first, because Windows may also return an error if the user cancels.
  if (operation.isAborted) return false;
  if (code !== 0) throw new Error(`文件未能移到回收站（错误 ${code}）`);
  return true;
}
