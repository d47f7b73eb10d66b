/** The user's current selection and custom text for one question. */
export interface AskUserDraft {
  selected: string[];
  custom: string;
}

/** How far the user has come with the agent's questions. */
export interface AnswerProgress {
  /** By the index of the question. */
  drafts: Record<number, AskUserDraft>;
  /** The index of the question shown. */
  current: number;
  conversationId: string;
  /** What the user has answered so far, in the form of a message. */
  text: string;
  /** Whether it comes from an earlier window, and the question hasn't been shown since. */
  isLeft?: true;
}

export function isAnswerProgress(value: unknown): value is AnswerProgress {
  const { drafts, current, conversationId, text } = (value ?? {}) as Partial<AnswerProgress>;
  const isDraft = (draft: Partial<AskUserDraft> | null) =>
    Array.isArray(draft?.selected) && typeof draft.custom === 'string';
  const hasTexts = typeof conversationId === 'string' && typeof text === 'string';
  return (
    hasTexts && Number.isInteger(current) && typeof drafts === 'object' && Object.values(drafts ?? {}).every(isDraft)
  );
}
