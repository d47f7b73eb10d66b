const FORBIDDEN_CHARACTERS = /[<>:"/\\|?*\u0000-\u001f]/;
export const WORKSPACE_NAME_LENGTH = 40;
const RESERVED_NAMES = /^(?:\.|\.\.|con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³])(?:\..*)?$/i;

/** Returns the trimmed name. Throws a user-facing error if it is not a valid folder name. */
export function normalizeWorkspaceName(raw: string): string {
  const name = raw.trim();
  if (!name) throw new Error('请输入工作空间名称');
  if (name.length > WORKSPACE_NAME_LENGTH) throw new Error(`工作空间名称不能超过 ${WORKSPACE_NAME_LENGTH} 个字符`);
  if (FORBIDDEN_CHARACTERS.test(name)) throw new Error('名称不能包含 < > : " / \\ | ? * 等字符');
  if (name.endsWith('.')) throw new Error('名称不能以句点或空格结尾');
  if (RESERVED_NAMES.test(name)) throw new Error('该名称不能用于 Windows 文件夹');
  return name;
}

/** Turns the name of any folder or drive into a valid workspace name. */
export function toWorkspaceName(folderName: string): string {
  const allowed = folderName.split(FORBIDDEN_CHARACTERS).join(' ').trim();
  // A cut must not leave half a character at the end.
  const name = allowed.slice(0, WORKSPACE_NAME_LENGTH).replace(/[. \ud800-\udbff]+$/, '');
  return name && !RESERVED_NAMES.test(name) ? name : '工作空间';
}

const MAX_ENTRY_NAME = 255;

/** Whether the file or folder name is valid on every platform. */
export function isValidEntryName(name: string): boolean {
  const isAllowed = !FORBIDDEN_CHARACTERS.test(name) && !RESERVED_NAMES.test(name) && !/[. ]$/.test(name);
  return name !== '' && name.length <= MAX_ENTRY_NAME && isAllowed;
}

export function sameWorkspaceName(a: string, b: string): boolean {
  return a.localeCompare(b, undefined, { sensitivity: 'accent' }) === 0;
}
