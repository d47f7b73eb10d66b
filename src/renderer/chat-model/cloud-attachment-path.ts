const PREFIX = 'cloud-drive://';

/** Stands for a drive file in a draft, in place of the local copy that it will have. */
export function cloudAttachmentPath(id: string, name: string): string {
  return `${PREFIX}${encodeURIComponent(id)}/${name}`;
}

export const isCloudAttachmentPath = (path: string) => path.startsWith(PREFIX);

export function cloudFileIdOf(path: string): string {
  return decodeURIComponent(path.slice(PREFIX.length).split('/', 1)[0] ?? '');
}
