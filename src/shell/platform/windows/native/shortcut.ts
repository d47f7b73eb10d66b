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

const ole32 = windowsLibrary('ole32.dll', { CoInitializeEx: 'int32_t (void *reserved, uint32_t flags)' });

const MULTITHREADED = 0;
const SHELL_LINK = '{00021401-0000-0000-C000-000000000046}';
const LINK_INTERFACE = '{000214F9-0000-0000-C000-000000000046}';
const PROPERTY_STORE = '{886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99}';
const FILE_INTERFACE = '{0000010B-0000-0000-C000-000000000046}';

/** Positions of the methods in their interfaces. */
const LINK = { setDescription: 7, setFolder: 9, setArguments: 11, setIcon: 17, setProgram: 20 };
const STORE = { setValue: 6, commit: 7 };
const FILE = { save: 6 };

const [TEXT, ID] = [8, 72];

/** Overwrites an existing shortcut in place, so that it stays pinned. Its folder must exist. */
export function writeShortcut(shortcut: Shortcut): void {
  // Otherwise Windows would expect this thread to handle messages, and other programs would wait for it.
  ole32.CoInitializeEx(null, MULTITHREADED);
  const link = ComObject.create(SHELL_LINK, LINK_INTERFACE);
  const store = link.as(PROPERTY_STORE);
  const file = link.as(FILE_INTERFACE);
  try {
    link.call(LINK.setProgram, 'str16 path', shortcut.program);
    link.call(LINK.setArguments, 'str16 text', shortcut.arguments);
    link.call(LINK.setFolder, 'str16 path', win32.dirname(shortcut.program));
    link.call(LINK.setDescription, 'str16 text', shortcut.description);
    link.call(LINK.setIcon, 'str16 path, int32_t index', shortcut.iconPath, 0);
    for (const property of shortcut.properties) setProperty(store, property);
    store.call(STORE.commit);
    file.call(FILE.save, 'str16 path, int32_t remember', shortcut.path, 1);
  } finally {
    for (const object of [file, store, link]) object.release();
  }
}

function setProperty(store: ComObject, [format, number, value]: ShortcutProperty): void {
  const key = Buffer.concat([guid(format), Buffer.from([number, 0, 0, 0])]);
  const [type, bytes, start] = typeof value === 'string' ? [TEXT, withLength(value), 4n] : [ID, value, 0n];
  const variant = Buffer.alloc(24);
  variant.writeUInt16LE(type);
  variant.writeBigUInt64LE(loadKoffi().address(bytes) + start, 8);
  store.call(STORE.setValue, 'const uint8_t *key, const uint8_t *value', key, variant);
}

/** COM finds the length of a text before its characters. */
function withLength(text: string): Buffer {
  const characters = Buffer.from(text, 'utf16le');
  const length = Buffer.alloc(4);
  length.writeUInt32LE(characters.length);
  return Buffer.concat([length, characters, Buffer.alloc(2)]);
}
