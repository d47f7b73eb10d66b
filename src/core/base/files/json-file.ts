import { parseJson } from '#shared/lib/json';
import { readTextFile, setAside } from './atomic-file.ts';

/** `parse` returns undefined for invalid content. A damaged file is renamed and treated as missing. */
export async function readJsonFile<T>(path: string, parse: (value: unknown) => T | undefined): Promise<T | undefined> {
  const text = await readTextFile(path);
  if (text === undefined) return undefined;
  const json = parseJson(text);
  const value = json === undefined ? undefined : parse(json);
  if (value === undefined) {
    const aside = await setAside(path);
    process.emitWarning(`损坏的文件已移开: ${path} -> ${aside}`, 'DamagedFile');
  }
  return value;
}
