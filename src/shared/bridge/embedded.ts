export interface ComplainOperations {
  /** Answers the address of the complaint centre, which will ask for what was given here. */
  prepare(complaint: { content?: string; contentId?: string; conversationId?: string }): Promise<{ url: string }>;
}

export interface EmbeddedOperations {
  /** Answers the ticket for the socket of a new page whose sites' data lie in the partition. */
  open(partition: string): Promise<string>;
}
