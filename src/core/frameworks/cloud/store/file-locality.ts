/*
 * Tracks which downloaded copy on disk stands for which remote file URL, and rewrites the file
 * blocks of stored messages to match. A finished download is recorded in a URL-to-path map and
 * then written into the blocks, whose `url` becomes the path while `sourceUrl` keeps the remote
 * address. Lookups consult the map or the blocks and check the disk, and they refuse a copy that
 * more than one URL claims. Both sources live in the data of the current store file, which the
 * subclass shares and replaces when the user changes.
 */
import { existsSync } from 'node:fs';
import type { ChatBlock, ChatMessage, FileBlock } from '#shared/chat/chat';
import { REJECTED_FILE_TEXT } from '#shared/chat/risk';
import { textOf } from '#shared/lib/fields';
import { StoreFile } from './store-file.ts';

export interface LocalArtifactRow {
  path: string;
  url: string;
  /**
   * Absent when no stored block names the URL.
   */
  conversationId?: string;
}

export const REJECTED_FILE = { isError: true, fileError: 'risk-rejected', errorMessage: REJECTED_FILE_TEXT } as const;

export const isHttpUrl = (url: string) => /^https?:\/\//i.test(url);
/**
 * Whatever is neither http(s) nor an inline data URL counts as a path, so "/d/a.pdf" passes and an
 * empty string doesn't.
 */
const isLocalUrl = (url: string) => url !== '' && !/^(?:https?:\/\/|data:)/i.test(url);
const urlOf = (block: FileBlock) => textOf(block.url) ?? '';

/**
 * A rejected file keeps its remote URL, so the error code is what stops it from being treated as
 * still to be downloaded.
 */
export function isPendingRemoteFileBlock(block: ChatBlock): block is FileBlock {
  return block.type === 'file' && isHttpUrl(urlOf(block)) && block.fileError !== 'risk-rejected';
}

/** A copy ends the failure of an earlier download. */
function withLocalCopy(block: FileBlock, path: string): FileBlock {
  const { isError: _, fileError: __, errorMessage: ___, ...rest } = block;
  // A block that already has a source keeps it; otherwise its present `url` is saved there before
  // the path overwrites it.
  return { ...rest, url: path, sourceUrl: textOf(block.sourceUrl) ?? urlOf(block) };
}

interface StoredFile {
  block: FileBlock;
  isAttached: boolean;
}

// Every lookup visits all files, and most message lists never change.
const filesByList = new WeakMap<readonly ChatMessage[], StoredFile[]>();

/**
 * The cache is keyed by the array itself, so a stored message list must be replaced and never
 * changed in place, or lookups would go on returning its old files.
 */
function filesOf(messages: readonly ChatMessage[]): StoredFile[] {
  let files = filesByList.get(messages);
  if (!files) {
    files = messages.flatMap(({ role, blocks }) =>
      blocks.flatMap((block) => (block.type === 'file' ? { block, isAttached: role === 'user' } : [])),
    );
    filesByList.set(messages, files);
  }
  return files;
}

/** The part of the cloud store that knows which local file stands for which remote URL. */
export class CloudFileLocality {
  /**
   * Another instance can take its place, so each method reads the data anew through this field.
   */
  protected file = new StoreFile();

  recordCloudFileLocal(remoteUrl: string, localPath: string): void {
    const [url, path] = [remoteUrl.trim(), localPath.trim()];
    const { fileUrlToLocal } = this.file.data;
    if (!isHttpUrl(url) || !path || fileUrlToLocal.get(url) === path) return;
    fileUrlToLocal.set(url, path);
    this.file.save();
  }

  /** Returns the recorded copy, unless it is gone or another URL claims it too. */
  localPathForUrl(remoteUrl: string): string | null {
    const url = remoteUrl.trim();
    const { fileUrlToLocal } = this.file.data;
    const path = fileUrlToLocal.get(url)?.trim();
    if (!isHttpUrl(url) || !path || !existsSync(path)) return null;
    // Paths are compared without case: "/d/A.pdf" and "/d/a.pdf" count as one file, and two URLs
    // recorded for them make both lookups return null.
    const key = path.toLowerCase();
    for (const [otherUrl, otherPath] of fileUrlToLocal) {
      if (otherUrl !== url && otherPath.toLowerCase() === key && existsSync(otherPath)) return null;
    }
    // The blocks must agree with the map as well. A path that no block names has no owners and
    // passes.
    return [...this.sourceUrlOwnersForLocalPath(path)].every((owner) => owner === url) ? path : null;
  }

  sourceUrlOwnersForLocalPath(localPath: string): Set<string> {
    const key = localPath.trim().toLowerCase();
    const blocks = this.#allFiles().filter(({ block }) => urlOf(block).toLowerCase() === key);
    return new Set(blocks.flatMap(({ block }) => textOf(block.sourceUrl) ?? []));
  }

  /** Returns a copy that a stored block names for this URL alone. */
  localPathForSourceUrl(remoteUrl: string): string | null {
    const url = remoteUrl.trim();
    if (!isHttpUrl(url)) return null;
    const paths = this.#allFiles().flatMap(({ block }) => (textOf(block.sourceUrl) === url ? urlOf(block) : []));
    // The block that supplied the path already counts this URL as an owner, so a size of 1 means
    // there is no other.
    const isOwn = (path: string) => isLocalUrl(path) && this.sourceUrlOwnersForLocalPath(path).size === 1;
    return paths.find((path) => isOwn(path) && existsSync(path)) ?? null;
  }

  /** Returns the same list if no block has a copy. */
  localizeFileBlocks<B extends ChatBlock>(blocks: B[]): (B | FileBlock)[] {
    const localized = blocks.map((block) => {
      if (!isPendingRemoteFileBlock(block)) return block;
      const path = this.localPathForUrl(urlOf(block));
      return path ? withLocalCopy(block, path) : block;
    });
    // Unchanged blocks keep their identity, which makes this comparison enough to detect a
    // replacement.
    return localized.every((block, index) => block === blocks[index]) ? blocks : localized;
  }

  /** Returns the ids of the conversations that changed. */
  applyCloudFileLocal(remoteUrl: string, localPath: string): string[] {
    const [url, path] = [remoteUrl.trim(), localPath.trim()];
    if (!isHttpUrl(url) || !path) return [];
    // Read before the new path is recorded, since recording overwrites it. It identifies blocks
    // that hold the old path but no `sourceUrl`.
    const earlier = this.file.data.fileUrlToLocal.get(url);
    const isGone = (copy: string) => isLocalUrl(copy) && copy !== path && !existsSync(copy);
    this.recordCloudFileLocal(url, path);
    // A block whose copy was deleted and downloaded again follows the file to its new place.
    const namesLostCopy = (block: FileBlock) =>
      (textOf(block.sourceUrl) ?? (urlOf(block) === earlier && url)) === url && isGone(urlOf(block));
    // The default `sourceUrl` serves blocks that have none; without it, a lost local path would be
    // saved as the source. A `sourceUrl` in the block overrides the default.
    return this.#replaceFiles(
      (block) => block.fileError !== 'risk-rejected' && (urlOf(block) === url || namesLostCopy(block)),
      (block) => withLocalCopy({ sourceUrl: url, ...block }, path),
    );
  }

  /** Returns the ids of the conversations that changed. */
  applyCloudFileRejected(remoteUrl: string): string[] {
    const url = remoteUrl.trim();
    if (!url) return [];
    // Blocks that already point to a local copy don't match. Neither do rejected ones, so a
    // repeated call changes and saves nothing.
    return this.#replaceFiles(
      (block) => urlOf(block) === url && block.fileError !== 'risk-rejected',
      (block) => ({ ...block, ...REJECTED_FILE }),
    );
  }

  listRemoteFileBlocks(conversationId: string): FileBlock[] {
    const files = filesOf(this.file.data.messages.get(conversationId) ?? []);
    return files.map(({ block }) => block).filter(isPendingRemoteFileBlock);
  }

  listLocalArtifacts(): LocalArtifactRow[] {
    const firstConversation = new Map<string | undefined, string>();
    // Going backwards lets the earliest conversation overwrite later ones: if the first and third
    // name the same URL, the first is reported.
    for (const { block, conversationId } of this.#allFiles().reverse()) {
      firstConversation.set(urlOf(block), conversationId).set(textOf(block.sourceUrl), conversationId);
    }
    const rows = [...this.file.data.fileUrlToLocal].map(([url, path]) => {
      const conversationId = firstConversation.get(url);
      return { path: path.trim(), url, ...(conversationId && { conversationId }) };
    });
    return distinct(rows, ({ path }) => path).filter(({ path }) => existsSync(path));
  }

  listLocalBlockArtifacts(): Required<LocalArtifactRow>[] {
    const rows = this.#allFiles()
      .map(({ block, conversationId }) => {
        // Without a source, the path itself serves as the URL.
        return { path: urlOf(block), url: textOf(block.sourceUrl) ?? urlOf(block), conversationId };
      })
      .filter(({ path }) => isLocalUrl(path) && existsSync(path));
    return distinct(rows, ({ path }) => path.toLowerCase());
  }

  /** Without the user's own files, which no task has made. They may also be on a drive that doesn't answer. */
  #allFiles(): { block: FileBlock; conversationId: string }[] {
    const { messages, fileUrlToLocal } = this.file.data;
    // A user's attachment is kept if its source has a recorded download, because the local path
    // may then be a copy made here.
    const isOwn = ({ block, isAttached }: StoredFile) =>
      isAttached && isLocalUrl(urlOf(block)) && !fileUrlToLocal.has(textOf(block.sourceUrl) ?? '');
    const files = [];
    for (const [conversationId, list] of messages) {
      for (const file of filesOf(list)) if (!isOwn(file)) files.push({ block: file.block, conversationId });
    }
    return files;
  }

  #replaceFiles(matches: (block: FileBlock) => boolean, replace: (block: FileBlock) => FileBlock): string[] {
    const { messages } = this.file.data;
    const isMatch = (block: ChatBlock): block is FileBlock => block.type === 'file' && matches(block);
    // The cached file lists decide which conversations need work; the others keep their arrays and
    // with them their cache entries.
    const changed = [...messages].filter(([, list]) => filesOf(list).some(({ block }) => matches(block)));
    for (const [id, list] of changed) {
      const update = (message: ChatMessage) =>
        message.blocks.some(isMatch)
          ? { ...message, blocks: message.blocks.map((block) => (isMatch(block) ? replace(block) : block)) }
          : message;
      // Storing a new array makes the next lookup collect the files again.
      messages.set(id, list.map(update));
    }
    if (changed.length > 0) this.file.save();
    return changed.map(([id]) => id);
  }
}

function distinct<T>(rows: T[], keyOf: (row: T) => string): T[] {
  const seen = new Set<string>();
  // `add` returns the set, which is truthy, so the first row with a key stays and later ones are
  // dropped.
  return rows.filter((row) => !seen.has(keyOf(row)) && seen.add(keyOf(row)));
}
