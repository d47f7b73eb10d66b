/** A file on this computer that a conversation produced. */
export interface ConversationArtifactEntry {
  id: string;
  name: string;
  path: string;
  size: number | null;
  modifiedAt: string | null;
  conversationId: string;
  conversationTitle: string;
  workspaceId?: string;
  workspaceName: string;
  /** From the folder in which the conversation works; the name alone for a file elsewhere. */
  relativePath: string;
  origin: 'local' | 'cloud';
  /** The answer that named the file; absent while the turn still runs. */
  messageId?: string;
}

export type ConversationArtifactListing =
  | {
      ok: true;
      /** Newest first. */
      entries: ConversationArtifactEntry[];
      truncated: boolean;
      /** How far the first look through all conversations has come. */
      indexing?: { active: boolean; scanned: number; total: number };
    }
  | { ok: false; error: string };
