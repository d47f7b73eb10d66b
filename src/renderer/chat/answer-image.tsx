import { type ComponentProps, lazy, type ReactNode, Suspense } from 'react';
import { pathToFileUrl } from '#shared/files/preview-paths';
import { resolveFileRevealPath } from '../artifacts/artifact-paths.ts';
import { isRunActive } from '../chat-model/run.ts';
import { dockLinkTarget, isWebAddress } from '../markdown/links.ts';
import type { MarkdownComponents } from '../markdown/markdown-components.ts';
import { useAppStore } from '../store/index.ts';

const MarkdownImage = lazy(async () => ({
  default: (await import('../previews/markdown/markdown-image.tsx')).MarkdownImage,
}));

/** An answer may name a picture before the agent has written it, so one that is missing is read again after the turn. */
function AnswerImage(props: ComponentProps<typeof MarkdownImage> & { conversationId: string }) {
  const isRunning = useAppStore((state) => isRunActive(state.runs[props.conversationId]));
  return <MarkdownImage {...props} attempt={Number(isRunning)} />;
}

/** Shows the pictures of the task's folder that an answer refers to. Others are rendered as everywhere. */
export function answerComponents(conversationId: string, hostPath: string | undefined): MarkdownComponents {
  return {
    image({ src, alt, title }): ReactNode {
      const target = isWebAddress(src) ? undefined : dockLinkTarget(src);
      const path = target && resolveFileRevealPath(target, hostPath);
      if (!path) return undefined;
      return (
        <Suspense fallback={alt}>
          <AnswerImage src={pathToFileUrl(path)} alt={alt} title={title} basePath="" conversationId={conversationId} />
        </Suspense>
      );
    },
  };
}
