export { createChat } from './create-chat.ts';
export type { PhoneTurns } from './phone-turns.ts';
