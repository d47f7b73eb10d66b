import { win32 } from 'node:path';
import { ComObject, guid } from './com.ts';
import { loadKoffi, windowsLibrary } from './library.ts';

export interface Shortcut {
  path: string;
  program: string;
  /** A command line without the program. */
  arguments: string;
  description: string;
  iconPath: string;
  properties: ShortcutProperty[];
}

/** A property's key is a format id and a number. Its value is a text, or the bytes of an id. */
export type ShortcutProperty = [format: string, number: number, value: string | Buffer];

const oleaut32 = windowsLibrary('oleaut32.dll', {
  SysAllocString: 'void *(str16 text)',
  SysFreeString: 'void (void *text)',
});

const SHELL_LINK_CLASS = '00021401-0000-0000-C000-000000000046';

/** The interfaces, and the positions of their methods. */
const LINK = '000214F9-0000-0000-C000-000000000046';
const [SET_DESCRIPTION, SET_FOLDER, SET_ARGUMENTS, SET_ICON, SET_PROGRAM] = [7, 9, 11, 17, 20];
const PROPERTY_STORE = '886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99';
const [SET_VALUE, COMMIT] = [6, 7];
const FILE = '0000010B-0000-0000-C000-000000000046';
const SAVE = 6;

const [TEXT, ID] = [8, 72];

/** Overwrites an existing shortcut in place, so that it stays pinned. Its folder must exist. */
export function writeShortcut(shortcut: Shortcut): void {
  const link = ComObject.create(SHELL_LINK_CLASS, LINK);
  try {
    link.call(SET_PROGRAM, 'str16 path', shortcut.program);
    link.call(SET_ARGUMENTS, 'str16 text', shortcut.arguments);
    link.call(SET_FOLDER, 'str16 path', win32.dirname(shortcut.program));
    link.call(SET_DESCRIPTION, 'str16 text', shortcut.description);
    link.call(SET_ICON, 'str16 path, int32_t index', shortcut.iconPath, 0);
    link.as(PROPERTY_STORE, (store) => {
      for (const property of shortcut.properties) setProperty(store, property);
      store.call(COMMIT);
    });
    link.as(FILE, (file) => file.call(SAVE, 'str16 path, int32_t remember', shortcut.path, 1));
  } finally {
    link.release();
  }
}

function setProperty(store: ComObject, [format, number, value]: ShortcutProperty): void {
  const key = Buffer.concat([guid(format), Buffer.from([number, 0, 0, 0])]);
  const set = (type: number, address: bigint) => {
    const variant = Buffer.alloc(24);
    variant.writeUInt16LE(type);
    variant.writeBigUInt64LE(address, 8);
    store.call(SET_VALUE, 'const uint8_t *key, const uint8_t *value', key, variant);
  };
  if (typeof value !== 'string') return set(ID, loadKoffi().address(value));
  const text = oleaut32.SysAllocString(value) as bigint;
  try {
    set(TEXT, text);
  } finally {
    oleaut32.SysFreeString(text);
  }
}
