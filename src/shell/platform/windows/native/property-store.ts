import { type ComObject, guid } from './com.ts';
import { loadKoffi } from './library.ts';

/** The interface of an object that has properties, such as a shortcut or a window. */
export const PROPERTY_STORE = '{886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99}';
/** The format of the properties that assign a shortcut or a window to an application. */
export const APP_MODEL = '9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3';

/** A property's key is a format id and a number. Its value is a text, or the bytes of an id. */
export type Property = [format: string, number: number, value: string | Buffer];

/** Positions of the methods in the interface. */
const STORE = { setValue: 6, commit: 7 };
const ID = 72;
/** A shortcut's texts have their length in front, as Windows finds them there; a window's have only a zero at the end. */
export const [SHORTCUT_TEXT, WINDOW_TEXT] = [8, 31];

export function setProperty(store: ComObject, textType: number, [format, number, value]: Property): void {
  const key = Buffer.concat([guid(format), Buffer.from([number, 0, 0, 0])]);
  const [type, bytes, start] = typeof value === 'string' ? [textType, withLength(value), 4n] : [ID, value, 0n];
  const variant = Buffer.alloc(24);
  variant.writeUInt16LE(type);
  variant.writeBigUInt64LE(loadKoffi().address(bytes) + start, 8);
  store.call(STORE.setValue, 'const uint8_t *key, const uint8_t *value', key, variant);
}

export function commitProperties(store: ComObject): void {
  store.call(STORE.commit);
}

/** COM finds the length of a text before its characters. */
function withLength(text: string): Buffer {
  const characters = Buffer.from(text, 'utf16le');
  const length = Buffer.alloc(4);
  length.writeUInt32LE(characters.length);
  return Buffer.concat([length, characters, Buffer.alloc(2)]);
}
