import { type ComponentProps, type ReactNode, use, useEffect, useState } from 'react';
import { pathToFileUrl } from '#shared/files/preview-paths';
import { isHttpUrl } from '#shared/files/preview-targets';
import { isRunActive } from '../chat-model/run.ts';
import { dockLinkTarget, isWebAddress } from '../markdown/links.ts';
import type { MarkdownComponents } from '../markdown/markdown-components.ts';
import { useAppStore } from '../store/index.ts';
import { lazyComponent } from '../ui/lazy-component.ts';
import { locateNamedFile } from './named-files.ts';
import { AnswerContext } from './turn/chat-scope.ts';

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
  const answer = use(AnswerContext);
  const [path, setPath] = useState<string>();
  useEffect(
    () => void locateNamedFile(conversationId, name, answer).then((file) => setPath(file.path)),
    [conversationId, name, answer, isRunning],
  );
  // A cloud task's picture may still be on its way.
  if (!path || isHttpUrl(path)) return alt;
  const image = { src: pathToFileUrl(path), alt, title, conversationId };
  return <MarkdownImage {...image} basePath="" version={Number(isRunning)} />;
}

/** Shows the pictures that an answer refers to, which are in the task's folder or among its files. */
export function answerComponents(conversationId: string): MarkdownComponents {
  return {
    image({ src, alt, title }): ReactNode {
      if (isWebAddress(src)) return undefined;
      const target = dockLinkTarget(src);
      return target && <AnswerImage name={target} alt={alt} title={title} conversationId={conversationId} />;
    },
  };
}
