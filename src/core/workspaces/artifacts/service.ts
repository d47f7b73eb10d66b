import { join } from 'node:path';
import { CacheDatabase, type UserArea, type UserScope } from '#core/base';
import type { FileBlock } from '#shared/chat/chat';
import type { ConversationArtifactListing } from '#shared/files/artifacts';
import { artifactFromFileBlock } from './declared.ts';
import { ARTIFACT_INDEX, type ArtifactIndex } from './index-db.ts';
import { ArtifactListing } from './listing.ts';
import { ArtifactReader, type ArtifactReaderDeps } from './reader.ts';
import { ArtifactScanner, type ArtifactScannerDeps } from './scanner.ts';

export type ConversationArtifactServiceDeps = ArtifactReaderDeps &
  Pick<ArtifactScannerDeps, 'readConversationListing' | 'hasActiveRun'> & {
    /** In safe mode there is no index, and every listing reads the conversations. */
    isSafeMode?: boolean;
  };

interface UserArtifacts {
  index: ArtifactIndex;
  reader: ArtifactReader;
  scanner: ArtifactScanner;
  listing: ArtifactListing;
}

const ARTIFACT_DB_FILENAME = 'conversation-artifacts.db';

/** Tracks the files produced by the signed-in user's conversations. */
export class ConversationArtifactService implements UserArea {
  readonly #deps: ConversationArtifactServiceDeps;
  #user: UserArtifacts | undefined;

  constructor(deps: ConversationArtifactServiceDeps) {
    this.#deps = deps;
  }

  async enter({ root, signal }: UserScope): Promise<void> {
    const deps = this.#deps;
    const index = new CacheDatabase(deps.isSafeMode ? '' : join(root, ARTIFACT_DB_FILENAME), ARTIFACT_INDEX, deps.log);
    const reader = new ArtifactReader(deps);
    const scanner = new ArtifactScanner({ ...deps, index, reader, signal });
    this.#user = { index, reader, scanner, listing: new ArtifactListing({ ...deps, index, reader, scanner }) };
  }

  async leave(): Promise<void> {
    const user = this.#user;
    this.#user = undefined;
    await user?.index.close();
  }

  async list(): Promise<ConversationArtifactListing> {
    return this.#user?.listing.list() ?? { ok: false, error: '读取任务列表失败' };
  }

  async findMoved(path: string): Promise<string | undefined> {
    return this.#user?.listing.findMoved(path);
  }

  /** Lists a file of a running turn immediately. Its message id is filled in later from the history. */
  noteLiveFileBlock(conversationId: string, block: FileBlock): void {
    const user = this.#user;
    const path = artifactFromFileBlock(block);
    if (!user?.reader.noteLiveFile(conversationId, path)) return;
    void user.scanner.storeLiveFile(conversationId, path);
    user.scanner.scheduleDirtyScan(conversationId);
  }

  /** Reads a conversation again whose messages changed outside a turn, for example by a download. */
  invalidate(conversationId: string): void {
    this.#user?.reader.forget(conversationId);
    this.#user?.scanner.scheduleDirtyScan(conversationId);
  }

  /** Schedules a rescan, since the turn's files are now in the history. */
  noteTurnEnd(conversationId: string): void {
    if (this.#user?.reader.hasLiveFiles(conversationId)) this.#user.scanner.scheduleDirtyScan(conversationId);
  }
}
