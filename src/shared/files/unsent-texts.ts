/** The name under which the core keeps a question from its submission until the agent has it. */
export const sendingEntryName = (conversationId: string) => `sending:${conversationId}`;
/** The name of an answer that the user has begun to a question of the agent. */
export const answerEntryName = (questionId: string) => `answer:${questionId}`;
