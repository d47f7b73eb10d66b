import type { BlockOf, ChatBlock, ChatMessage } from '#shared/chat';

/** The text blocks of a message, traces included. */
export declare function textFromMessage(message: ChatMessage): string;
export declare function messageNonWarningText(message: ChatMessage): string;
export declare function isWarningTraceBlock(block: ChatBlock): block is BlockOf<'text'>;
export declare function isErrorTraceBlock(block: ChatBlock): block is BlockOf<'text'>;
/** Whether a turn has anything to draw for the message. */
export declare function messageHasVisibleBlocks(message: ChatMessage): boolean;
