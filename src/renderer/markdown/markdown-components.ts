import { createContext, type ReactNode } from 'react';

/** Replaces how some elements are rendered. A Markdown file needs this, since its links and images may be local. */
export interface MarkdownComponents {
  link?(href: string, children: ReactNode): ReactNode;
  /** May return undefined for an image that is rendered as usual. */
  image?(image: { src: string; alt: string; title?: string }): ReactNode;
}

export const MarkdownComponentsContext = createContext<MarkdownComponents>({});
