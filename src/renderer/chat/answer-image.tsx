import { type ComponentProps, type ReactNode, useEffect, useState } from 'react';
import { pathToFileUrl } from '#shared/files/preview-paths';
import { isRunActive } from '../chat-model/run.ts';
import { locateNamedFile } from '../dock/index.ts';
import { dockLinkTarget, isWebAddress } from '../markdown/links.ts';
import type { MarkdownComponents } from '../markdown/markdown-components.ts';
import { useAppStore } from '../store/index.ts';
import { lazyComponent } from '../ui/lazy-component.ts';

const MarkdownImage = lazyComponent(
  async () => (await import('../previews/markdown/markdown-image.tsx')).MarkdownImage,
  ({ alt }) => alt,
);

interface AnswerImageProps extends Pick<ComponentProps<typeof MarkdownImage>, 'alt' | 'title'> {
  /** A path as the agent wrote it. */
  name: string;
  conversationId: string;
}

/** An answer may name a picture before the agent has written it, or draw it anew in the same turn, so it is read again after the turn. */
function AnswerImage({ name, conversationId, alt, title }: AnswerImageProps) {
  const isRunning = useAppStore((state) => isRunActive(state.runs[conversationId]));
  const [path, setPath] = useState<string>();
  useEffect(() => void locateNamedFile(conversationId, name).then(setPath), [conversationId, name, isRunning]);
  if (!path) return alt;
  const image = { src: pathToFileUrl(path), alt, title, conversationId };
  return <MarkdownImage {...image} basePath="" version={Number(isRunning)} />;
}

/** Shows the pictures of the task's folder that an answer refers to. */
export function answerComponents(conversationId: string): MarkdownComponents {
  return {
    image({ src, alt, title }): ReactNode {
      if (isWebAddress(src)) return undefined;
      const target = dockLinkTarget(src);
      return target && <AnswerImage name={target} alt={alt} title={title} conversationId={conversationId} />;
    },
  };
}
