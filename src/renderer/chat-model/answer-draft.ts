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
}

export function isAnswerProgress(value: unknown): value is AnswerProgress {
  const { drafts, current } = (value ?? {}) as Partial<AnswerProgress>;
  const isDraft = (draft: Partial<AskUserDraft> | null) =>
    Array.isArray(draft?.selected) && typeof draft.custom === 'string';
  return Number.isInteger(current) && typeof drafts === 'object' && Object.values(drafts ?? {}).every(isDraft);
}
