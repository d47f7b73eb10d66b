import type { Registry } from '../../registry.ts';

/** The handles of the root keys. Windows extends them with their sign. */
const ROOTS: Record<string, number> = { HKCU: 0x80000001 | 0, HKLM: 0x80000002 | 0 };

const [REG_SZ, KEY_SET_VALUE] = [1, 2];
/** Restrict a query to values of one type. */
const [ONLY_TEXT, ONLY_NUMBER] = [0x02, 0x10];
const NOT_FOUND = 2;

async function read(key: string, name: string, type: number): Promise<Buffer | undefined> {
  const { getValue } = await load();
  const size: [number] = [0];
  let code = getValue(...locate(key), name, type, null, null, size);
  const bytes = Buffer.alloc(size[0]);
  if (code === 0) code = getValue(...locate(key), name, type, null, bytes, size);
  if (code === NOT_FOUND) return undefined;
  if (code !== 0) throw new Error(`注册表读取失败（错误 ${code}）`);
  return bytes;
}

export async function readNumber(key: string, name: string): Promise<number | undefined> {
  return (await read(key, name, ONLY_NUMBER))?.readUInt32LE();
}

/** Calls Windows directly, because a policy that forbids registry tools also blocks reg.exe. */
export const registry: Registry = {
  async readText(key, name) {
    return (await read(key, name, ONLY_TEXT))?.toString('utf16le').split('\0')[0];
  },

  async writeText(key, name, text) {
    const { createKey, setValue, closeKey } = await load();
    const opened: [number] = [0];
    const value = Buffer.from(`${text}\0`, 'utf16le');
    let code = createKey(...locate(key), 0, null, 0, KEY_SET_VALUE, null, opened, null);
    if (code === 0) {
      code = setValue(opened[0], name, 0, REG_SZ, value, value.length);
      closeKey(opened[0]);
    }
    if (code !== 0) throw new Error(`注册表写入失败（错误 ${code}）`);
  },

  async remove(key, name) {
    const { deleteValue, deleteTree } = await load();
    const code = name === undefined ? deleteTree(...locate(key)) : deleteValue(...locate(key), name);
    if (code !== 0 && code !== NOT_FOUND) throw new Error(`注册表删除失败（错误 ${code}）`);
  },
};

function locate(key: string): [root: number, subKey: string] {
  const [root = '', ...names] = key.split('\\');
  return [ROOTS[root]!, names.join('\\')];
}

let functions: ReturnType<typeof declareFunctions> | undefined;
const load = () => (functions ??= declareFunctions());

async function declareFunctions() {
  const { default: koffi } = await import('koffi');
  const library = koffi.load('advapi32.dll');
  const declare = (name: string, parameters: string) => library.func(`int32_t ${name}(intptr_t key, ${parameters})`);
  return {
    getValue: declare(
      'RegGetValueW',
      'str16 subKey, str16 name, uint32_t flags, void *type, _Out_ uint8_t *data, _Inout_ uint32_t *size',
    ),
    createKey: declare(
      'RegCreateKeyExW',
      'str16 subKey, uint32_t reserved, str16 type, uint32_t options, uint32_t access, void *security, ' +
        '_Out_ intptr_t *opened, void *disposition',
    ),
    setValue: declare(
      'RegSetValueExW',
      'str16 name, uint32_t reserved, uint32_t type, const uint8_t *data, uint32_t size',
    ),
    closeKey: library.func('int32_t RegCloseKey(intptr_t key)'),
    deleteValue: declare('RegDeleteKeyValueW', 'str16 subKey, str16 name'),
    deleteTree: declare('RegDeleteTreeW', 'str16 subKey'),
  };
}
