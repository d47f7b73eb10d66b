import { lazy, type ReactNode, Suspense } from 'react';
import { pathToFileUrl } from '#shared/files/preview-paths';
import { resolveFileRevealPath } from '../artifacts/artifact-paths.ts';
import { dockLinkTarget, isWebAddress } from '../markdown/links.ts';
import type { MarkdownComponents } from '../markdown/markdown-components.ts';

const MarkdownImage = lazy(async () => ({
  default: (await import('../previews/markdown/markdown-image.tsx')).MarkdownImage,
}));

/** Shows the pictures of the task's folder that an answer refers to. Others are rendered as everywhere. */
export function answerComponents(conversationId: string, hostPath: string | undefined): MarkdownComponents {
  return {
    image({ src, alt, title }): ReactNode {
      const target = isWebAddress(src) ? undefined : dockLinkTarget(src);
      const path = target && resolveFileRevealPath(target, hostPath);
      if (!path) return undefined;
      return (
        <Suspense fallback={alt}>
          <MarkdownImage
            src={pathToFileUrl(path)}
            alt={alt}
            title={title}
            basePath=""
            conversationId={conversationId}
          />
        </Suspense>
      );
    },
  };
}
