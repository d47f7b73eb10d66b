import type { ComponentProps, ReactNode } from 'react';
import { pathToFileUrl } from '#shared/files/preview-paths';
import { resolveFileRevealPath } from '../artifacts/artifact-paths.ts';
import { isRunActive } from '../chat-model/run.ts';
import { dockLinkTarget, isWebAddress } from '../markdown/links.ts';
import type { MarkdownComponents } from '../markdown/markdown-components.ts';
import { useAppStore } from '../store/index.ts';
import { lazyComponent } from '../ui/lazy-component.ts';

const MarkdownImage = lazyComponent(
  async () => (await import('../previews/markdown/markdown-image.tsx')).MarkdownImage,
  ({ alt }) => alt,
);

/** An answer may name a picture before the agent has written it, so one that is missing is read again after the turn. */
function AnswerImage(props: ComponentProps<typeof MarkdownImage> & { conversationId: string }) {
  const isRunning = useAppStore((state) => isRunActive(state.runs[props.conversationId]));
  return <MarkdownImage {...props} attempt={Number(isRunning)} />;
}

/** Shows the pictures of the task's folder that an answer refers to. */
export function answerComponents(conversationId: string, hostPath: string | undefined): MarkdownComponents {
  return {
    image({ src, alt, title }): ReactNode {
      if (isWebAddress(src)) return undefined;
      const target = dockLinkTarget(src);
      const path = target && resolveFileRevealPath(target, hostPath);
      if (!path) return undefined;
      const source = { src: pathToFileUrl(path), alt, title };
      return <AnswerImage {...source} basePath="" conversationId={conversationId} />;
    },
  };
}
