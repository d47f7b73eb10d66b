/** A file on this computer that a conversation produced. */
export interface ConversationArtifactEntry {
  id: string;
  name: string;
  path: string;
  size: number | null;
  modifiedAt: string | null;
  /** Empty for a cloud sandbox's file that no conversation references. */
  conversationId: string;
  conversationTitle: string;
  workspaceId?: string;
  workspaceName: string;
  /** Relative to the conversation's folder, or just the name for a file outside it. */
  relativePath: string;
  origin: 'local' | 'cloud';
  /** The answer that references the file; absent while the turn is running. */
  messageId?: string;
}

export type ConversationArtifactListing =
  | {
      ok: true;
      /** Newest first. */
      entries: ConversationArtifactEntry[];
      truncated: boolean;
      /** Progress of the initial scan of all conversations. */
      indexing?: { active: boolean; scanned: number; total: number };
    }
  | { ok: false; error: string };
