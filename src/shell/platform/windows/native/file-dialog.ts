import { ComError, ComObject, checkResult, guid } from './com.ts';
import { windowsLibrary } from './library.ts';

const shell32 = windowsLibrary('shell32.dll', {
  SHCreateItemFromParsingName: 'int32_t (str16 path, void *context, const uint8_t *interfaceId, _Out_ void **item)',
});

const FILE_OPEN_DIALOG = '{DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7}';
const OPEN_DIALOG_INTERFACE = '{D57C7288-D4AD-4768-BE02-9D969532D960}';
const SHELL_ITEM = '{43826D1E-E718-42EE-BC55-A1E261C37BFE}';

/** Positions of the methods in their interfaces. */
const DIALOG = { show: 3, setOptions: 9, setFolder: 12, getResults: 27 };
const LIST = { getCount: 7, getItemAt: 8 };
const ITEM = { getDisplayName: 5 };

const KEEP_WORKING_FOLDER = 0x8;
const FOLDERS = 0x20;
const ONLY_FILE_SYSTEM = 0x40;
const SEVERAL = 0x200;
const MUST_EXIST = 0x1800;
const FILE_SYSTEM_PATH = 0x80058000;
const CANCELLED = 0x800704c7;

export interface FileDialogOptions {
  kind: 'directory' | 'files';
  startPath?: string;
}

/** Shows the dialog above its owner window. Returns the chosen paths, or an empty list if the user cancels. */
export function showFileDialog(owner: number, { kind, startPath }: FileDialogOptions): string[] {
  const dialog = ComObject.create(FILE_OPEN_DIALOG, OPEN_DIALOG_INTERFACE);
  const options = KEEP_WORKING_FOLDER | ONLY_FILE_SYSTEM | MUST_EXIST | (kind === 'directory' ? FOLDERS : SEVERAL);
  dialog.call(DIALOG.setOptions, 'uint32_t options', options);
  const start = startPath ? findFolder(startPath) : undefined;
  if (start) dialog.call(DIALOG.setFolder, 'void *folder', start.pointer);
  try {
    dialog.call(DIALOG.show, 'intptr_t owner', owner);
  } catch (error) {
    if (error instanceof ComError && error.result === CANCELLED) return [];
    throw error;
  }
  return readPaths(ComObject.receive((list) => dialog.call(DIALOG.getResults, '_Out_ void **list', list)));
}

/** Returns undefined if the folder doesn't exist. */
function findFolder(path: string): ComObject | undefined {
  try {
    return ComObject.receive((item) =>
      checkResult(shell32.SHCreateItemFromParsingName(path, null, guid(SHELL_ITEM), item)),
    );
  } catch {
    return undefined;
  }
}

function readPaths(list: ComObject): string[] {
  const count: [number] = [0];
  list.call(LIST.getCount, '_Out_ uint32_t *count', count);
  return Array.from({ length: count[0] }, (_, index) => {
    const item = ComObject.receive((found) =>
      list.call(LIST.getItemAt, 'uint32_t index, _Out_ void **item', index, found),
    );
    const path: [string] = [''];
    item.call(ITEM.getDisplayName, 'uint32_t form, _Out_ str16 *path', FILE_SYSTEM_PATH, path);
    return path[0];
  });
}
