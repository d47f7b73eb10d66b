/** The name under which the core keeps a question from its submission until the agent has it. */
export const sendingEntryName = (conversationId: string) => `sending:${conversationId}`;
