import type { CloudFileEntry } from '#shared/drive/files';
import { DRIVE_FOLDER_MIME_TYPE } from '#shared/drive/protocol';

/** A row of either tab. Only a local row has the optional fields. */
export interface FilesPageEntry extends CloudFileEntry {
  localPath?: string;
  workspaceId?: string;
  workspaceName?: string;
  relativePath?: string;
  conversationId?: string;
  conversationTitle?: string;
  messageId?: string;
}

const TYPE_LABELS = {
  PDF: 'pdf',
  Word: 'doc docx',
  PPT: 'ppt pptx',
  Excel: 'xls xlsx',
  文本: 'txt md',
  图片: 'png jpg jpeg gif webp svg',
  视频: 'mp4 mov avi mkv',
  压缩包: 'zip rar 7z gz',
};

const OFFICE = 'application/vnd.openxmlformats-officedocument';

export const TYPE_GROUPS = {
  folder: { label: '文件夹', hue: 40, extensions: '', mimeTypes: [DRIVE_FOLDER_MIME_TYPE] },
  pdf: { label: 'PDF', hue: 0, extensions: 'pdf', mimeTypes: ['application/pdf'] },
  doc: {
    label: '文档',
    hue: 220,
    extensions: 'doc docx txt md rtf',
    mimeTypes: [
      'application/msword',
      `${OFFICE}.wordprocessingml.document`,
      'text/plain',
      'text/markdown',
      'application/rtf',
    ],
  },
  sheet: {
    label: '表格',
    hue: 150,
    extensions: 'xls xlsx csv',
    mimeTypes: ['application/vnd.ms-excel', `${OFFICE}.spreadsheetml.sheet`, 'text/csv'],
  },
  slide: {
    label: '演示',
    hue: 12,
    extensions: 'ppt pptx key',
    mimeTypes: ['application/vnd.ms-powerpoint', `${OFFICE}.presentationml.presentation`],
  },
  image: {
    label: '图片',
    hue: 280,
    extensions: 'png jpg jpeg gif webp svg bmp',
    mimeTypes: ['png', 'jpeg', 'gif', 'webp', 'svg+xml', 'bmp'].map((type) => `image/${type}`),
  },
  archive: {
    label: '压缩包',
    hue: 25,
    extensions: 'zip rar 7z gz tar',
    mimeTypes: ['zip', 'x-zip-compressed', 'x-rar-compressed', 'x-7z-compressed', 'gzip', 'x-tar'].map(
      (type) => `application/${type}`,
    ),
  },
  media: {
    label: '音视频',
    hue: 320,
    extensions: 'mp4 mov avi mkv mp3 wav',
    mimeTypes: [
      'video/mp4',
      'video/quicktime',
      'video/x-msvideo',
      'video/x-matroska',
      'audio/mpeg',
      'audio/wav',
      'audio/x-wav',
    ],
  },
  other: { label: '其他', hue: 200, extensions: '', mimeTypes: [] },
} satisfies Record<string, { label: string; hue: number; extensions: string; mimeTypes: string[] }>;

export type TypeGroup = keyof typeof TYPE_GROUPS;
export const TYPE_GROUP_KEYS = Object.keys(TYPE_GROUPS) as TypeGroup[];

type Named = Pick<CloudFileEntry, 'name' | 'isFolder'>;

const extensionOf = (name: string) => /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? '';

export function fileTypeLabel({ name, isFolder }: Named): string {
  if (isFolder) return '文件夹';
  const extension = extensionOf(name);
  const known = Object.entries(TYPE_LABELS).find(([, extensions]) => extensions.split(' ').includes(extension));
  return known?.[0] ?? (extension.toUpperCase() || '文件');
}

export function typeGroupOf({ name, isFolder }: Named): TypeGroup {
  if (isFolder) return 'folder';
  const extension = extensionOf(name);
  return (
    TYPE_GROUP_KEYS.find((key) => extension && TYPE_GROUPS[key].extensions.split(' ').includes(extension)) ?? 'other'
  );
}

export const fileTypeGroupMimeTypes = (group: TypeGroup | undefined): string[] =>
  group ? TYPE_GROUPS[group].mimeTypes : [];

export function sortCloudEntriesByUpdatedAt<T extends CloudFileEntry>(
  entries: T[],
  direction: 'asc' | 'desc',
  pinFolderName = '',
): T[] {
  const sign = direction === 'asc' ? 1 : -1;
  return entries
    .map((entry) => ({
      entry,
      rank: entry.isFolder && entry.name === pinFolderName.trim() ? 0 : 1,
      time: sign * (Date.parse(entry.modifiedAt ?? '') || 0),
    }))
    .toSorted((a, b) => a.rank - b.rank || a.time - b.time)
    .map(({ entry }) => entry);
}

/** Appends the entries whose id is new. */
export function withEntries(held: CloudFileEntry[], more: CloudFileEntry[]): CloudFileEntry[] {
  const ids = new Set(held.map(({ id }) => id));
  return [...held, ...more.filter(({ id }) => !ids.has(id) && ids.add(id))];
}
