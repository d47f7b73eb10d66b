import { createContext } from 'react';

/** The function with which the surrounding page opens a link. Undefined outside a chat page. */
export const ChatLinkOpenContext = createContext<((href: string) => void) | undefined>(undefined);
