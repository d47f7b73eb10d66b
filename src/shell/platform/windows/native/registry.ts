/*
 * Reads, writes, lists and deletes registry values through advapi32, with keys given as paths such
 * as HKCU\SOFTWARE\Classes. The typed readers share one query that returns raw bytes, or undefined
 * if the value is missing or of another type, and differ in the type they admit and how they
 * decode it. One helper splits the paths for all calls. Other errors of reading, writing and
 * deleting throw, whereas listing a key that can't be opened gives an empty list.
 */
import type { Registry } from '../../registry.ts';
import { windowsLibrary } from './library.ts';

const advapi32 = windowsLibrary('advapi32.dll', {
  RegGetValueW:
    'int32_t (intptr_t key, str16 subKey, str16 name, uint32_t flags, void *type, _Out_ uint8_t *data, ' +
    '_Inout_ uint32_t *size)',
  RegCreateKeyExW:
    'int32_t (intptr_t key, str16 subKey, uint32_t reserved, str16 type, uint32_t options, uint32_t access, ' +
    'void *security, _Out_ intptr_t *opened, void *disposition)',
  RegSetValueExW:
    'int32_t (intptr_t key, str16 name, uint32_t reserved, uint32_t type, const uint8_t *data, uint32_t size)',
  RegOpenKeyExW: 'int32_t (intptr_t key, str16 subKey, uint32_t options, uint32_t access, _Out_ intptr_t *opened)',
  RegEnumValueW:
    'int32_t (intptr_t key, uint32_t index, _Out_ uint8_t *name, _Inout_ uint32_t *length, void *reserved, void *type, ' +
    'void *data, void *size)',
  RegCloseKey: 'int32_t (intptr_t key)',
  RegDeleteKeyValueW: 'int32_t (intptr_t key, str16 subKey, str16 name)',
  RegDeleteTreeW: 'int32_t (intptr_t key, str16 subKey)',
});

/** The handles of the root keys. Windows extends them with their sign. */
const ROOTS: Record<string, number> = { HKCU: 0x80000001 | 0, HKLM: 0x80000002 | 0 };

const REG_SZ = 1;
const [KEY_QUERY_VALUE, KEY_SET_VALUE] = [1, 2];
/**
 * Counts UTF-16 units, not bytes: the longest name that Windows allows for a value, 16,383, and
 * its final zero.
 */
const MAX_NAME_LENGTH = 16_384;
/** Restrict a query to values of one type. */
const [ONLY_TEXT, ONLY_BYTES, ONLY_NUMBER] = [0x02, 0x08, 0x10];
/**
 * Choose between the registry of 64-bit programs and that of 32-bit ones, whatever this process
 * is. For a text in the 32-bit view, the flags become 0x02 | 0x20000 = 0x20002.
 */
const VIEWS = { '64': 0x10000, '32': 0x20000 };
const [NOT_FOUND, MORE_DATA, OTHER_TYPE] = [2, 234, 1630];

/**
 * Asks for the size without a buffer first, then again with a buffer of that size. Windows reads
 * the capacity from the shared `size` and overwrites it with the size it needs, so each new buffer
 * must be allocated from it just before the query.
 */
function read(key: string, name: string, flags: number): Buffer | undefined {
  const size: [number] = [0];
  const query = (bytes: Buffer | null): number => advapi32.RegGetValueW(...locate(key), name, flags, null, bytes, size);
  let code = query(null);
  let bytes = Buffer.alloc(size[0]);
  if (code === 0) code = query(bytes);
  // The first size may be too small for a text whose variables Windows replaces.
  while (code === MORE_DATA) code = query((bytes = Buffer.alloc(size[0])));
  // A value of another type counts as missing, so callers can fall back to a default in both
  // cases.
  if (code === NOT_FOUND || code === OTHER_TYPE) return undefined;
  if (code !== 0) throw new Error(`注册表读取失败（错误 ${code}）`);
  return bytes;
}

/** Replaces references such as "%USERPROFILE%" if the value is of the type that may contain them. */
export function readText(key: string, name: string, view: keyof typeof VIEWS = '64'): string | undefined {
  // The bytes include the final zero and may have unused ones after it, so the text ends at the
  // first.
  return read(key, name, ONLY_TEXT | VIEWS[view])
    ?.toString('utf16le')
    .split('\0')[0];
}

export function readNumber(key: string, name: string): number | undefined {
  return read(key, name, ONLY_NUMBER)?.readUInt32LE();
}

export function readBytes(key: string, name: string): Buffer | undefined {
  return read(key, name, ONLY_BYTES);
}

/**
 * Creates the key if it doesn't exist, and replaces an existing value.
 */
export function writeText(key: string, name: string, text: string): void {
  const opened: [number] = [0];
  // The size passed to Windows must include the final zero: "ab" takes 6 bytes.
  const value = Buffer.from(`${text}\0`, 'utf16le');
  let code = advapi32.RegCreateKeyExW(...locate(key), 0, null, 0, KEY_SET_VALUE, null, opened, null) as number;
  if (code === 0) {
    code = advapi32.RegSetValueExW(opened[0], name, 0, REG_SZ, value, value.length) as number;
    // Comes before the check of the code, so that the key is also closed if the value can't be
    // set.
    advapi32.RegCloseKey(opened[0]);
  }
  if (code !== 0) throw new Error(`注册表写入失败（错误 ${code}）`);
}

export function listNames(key: string): string[] {
  const opened: [number] = [0];
  if (advapi32.RegOpenKeyExW(...locate(key), 0, KEY_QUERY_VALUE, opened) !== 0) return [];
  const names: string[] = [];
  const name = Buffer.alloc(MAX_NAME_LENGTH * 2);
  for (;;) {
    // Must be reset for each name, because Windows replaces the capacity with the length of the
    // name it found, without the final zero.
    const length: [number] = [MAX_NAME_LENGTH];
    if (advapi32.RegEnumValueW(opened[0], names.length, name, length, null, null, null, null) !== 0) break;
    names.push(name.toString('utf16le', 0, length[0] * 2));
  }
  advapi32.RegCloseKey(opened[0]);
  return names;
}

/**
 * Without a name, deletes the key with everything below it, otherwise just that value. Something
 * that is already gone is no error.
 */
export function remove(key: string, name?: string): void {
  const code = (
    name === undefined ? advapi32.RegDeleteTreeW(...locate(key)) : advapi32.RegDeleteKeyValueW(...locate(key), name)
  ) as number;
  if (code !== 0 && code !== NOT_FOUND) throw new Error(`注册表删除失败（错误 ${code}）`);
}

export const registry: Registry = { listNames, readText, writeText, remove };

/**
 * Turns "HKCU\SOFTWARE\Classes" into [-2147483647, "SOFTWARE\Classes"]. The path must begin with a
 * name from ROOTS, since nothing checks it here.
 */
function locate(key: string): [root: number, subKey: string] {
  const [root = '', ...names] = key.split('\\');
  return [ROOTS[root]!, names.join('\\')];
}
