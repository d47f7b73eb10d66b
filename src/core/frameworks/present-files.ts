import type { ChatBlock, ChatMessage } from '#shared/chat/chat';

/** Names the files of messages by their present paths. The agent's history keeps those from before a folder moved. */
export function withPresentFiles(
  messages: readonly ChatMessage[],
  presentPath: (path: string) => Promise<string>,
): Promise<ChatMessage[]> {
  const update = async (block: ChatBlock): Promise<ChatBlock> => {
    if (block.type !== 'file') return block;
    const { url, sourcePath } = block;
    return {
      ...block,
      ...(url && { url: await presentPath(url) }),
      ...(sourcePath && { sourcePath: await presentPath(sourcePath) }),
    };
  };
  return Promise.all(
    messages.map(async (message) =>
      message.blocks.some(({ type }) => type === 'file')
        ? { ...message, blocks: await Promise.all(message.blocks.map(update)) }
        : message,
    ),
  );
}
