import type { CloudFileEntry } from '#shared/drive/files';
import { appendNameSuffix, sanitizeFileName } from '../file-names.ts';

const CLOUD_NAME_SUFFIX_MAX = 999;
const { compare } = new Intl.Collator('zh-Hans-CN');

/** The pinned folder, then folders, then files, each by name. */
export function sortCloudEntries(entries: CloudFileEntry[], { pinFolderName = '' } = {}): CloudFileEntry[] {
  const rank = ({ isFolder, name }: CloudFileEntry) => (isFolder ? (name === pinFolderName.trim() ? 0 : 1) : 2);
  return entries.toSorted((a, b) => rank(a) - rank(b) || compare(a.name, b.name));
}

const caseless = (name: string) => name.normalize().toLowerCase();

/** Compares without regard to case. */
export function nextAvailableCloudName(desired: string, takenNames: string[]): string {
  const name = desired.trim();
  const taken = new Set(takenNames.map((each) => caseless(each.trim())));
  if (!name || !taken.has(caseless(name))) return name;
  for (let number = 1; number <= CLOUD_NAME_SUFFIX_MAX; number += 1) {
    const candidate = appendNameSuffix(name, number);
    if (!taken.has(caseless(candidate))) return candidate;
  }
  return appendNameSuffix(name, Date.now());
}

/** Returns safe folder names. None can be "..", so the path stays inside the folder that it is joined to. */
export function sanitizeRelativeDir(subdir = ''): string[] {
  return subdir
    .split(/[\\/]/)
    .filter((name) => name.trim())
    .map(sanitizeFileName);
}
