import { win32 } from 'node:path';
import { ComObject } from './com.ts';
import { windowsLibrary } from './library.ts';
import { PROPERTY_STORE, type Property, SHORTCUT_TEXT, commitProperties, setProperty } from './property-store.ts';

export interface Shortcut {
  path: string;
  program: string;
  /** A command line without the program. */
  arguments: string;
  description: string;
  iconPath: string;
  properties: Property[];
}

const ole32 = windowsLibrary('ole32.dll', { CoInitializeEx: 'int32_t (void *reserved, uint32_t flags)' });

const MULTITHREADED = 0;
const SHELL_LINK = '{00021401-0000-0000-C000-000000000046}';
const LINK_INTERFACE = '{000214F9-0000-0000-C000-000000000046}';
const FILE_INTERFACE = '{0000010B-0000-0000-C000-000000000046}';

/** Positions of the methods in their interfaces. */
const LINK = { setDescription: 7, setFolder: 9, setArguments: 11, setIcon: 17, setProgram: 20 };
const FILE = { save: 6 };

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
    for (const property of shortcut.properties) setProperty(store, SHORTCUT_TEXT, property);
    commitProperties(store);
    file.call(FILE.save, 'str16 path, int32_t remember', shortcut.path, 1);
  } finally {
    for (const object of [file, store, link]) object.release();
  }
}
