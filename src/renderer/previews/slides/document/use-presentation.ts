import { useEffect, useState } from 'react';
import { isOoxmlArchiveLimitError, PRESENTATION_ARCHIVE_LIMITS } from '#shared/files/ooxml-archive';
import { zarn } from '../../../bridge/zarn.ts';
import { openOfficeFile } from '../../office-file.ts';
import { repairPptxContentTypes } from '../file/content-types.ts';
import { openPptxDocument, type PptxDocument } from './pptx-document.ts';

export type PresentationLoad =
  | { phase: 'loading' | 'too-large' | 'limit' | 'error'; detail?: string }
  | { phase: 'showing'; doc: PptxDocument };

const LOADING: PresentationLoad = { phase: 'loading' };
const LOGGED_STACK_LENGTH = 1200;

/** Checks and parses the file, and again when the bytes change. Until then, the former presentation is shown. */
export function usePresentation(buffer: ArrayBuffer): PresentationLoad {
  const [result, setResult] = useState<{ buffer: ArrayBuffer; load: PresentationLoad }>();
  useEffect(() => {
    const stale = new AbortController();
    void loadPresentation(buffer, stale.signal).then((load) => stale.signal.aborted || setResult({ buffer, load }));
    return () => stale.abort();
  }, [buffer]);
  return result && (result.buffer === buffer || result.load.phase === 'showing') ? result.load : LOADING;
}

async function loadPresentation(loaded: ArrayBuffer, stale: AbortSignal): Promise<PresentationLoad> {
  const log = (level: 'info' | 'warn', message: string, suffix = '') => {
    if (stale.aborted) return;
    zarn.log.write(level, `[pptx-preview] ${message} bytes=${loaded.byteLength}${suffix}`).catch(() => undefined);
  };

  log('info', 'start');
  if (loaded.byteLength > PRESENTATION_ARCHIVE_LIMITS.maxCompressedBytes) return { phase: 'too-large' };
  let buffer: ArrayBuffer;
  try {
    buffer = await openOfficeFile(loaded, PRESENTATION_ARCHIVE_LIMITS);
  } catch (error) {
    log('info', `archive rejected: ${errorOf(error).message}`);
    return { phase: isOoxmlArchiveLimitError(error) ? 'limit' : 'error' };
  }
  log('info', 'archive ok');
  if (stale.aborted) return LOADING;

  try {
    const doc = await openPptxDocument(buffer).catch(async (error: unknown) => {
      const repaired = await repairPptxContentTypes(buffer);
      if (!repaired) throw error;
      log('info', `retrying without ${repaired.removed.length} content types of missing parts`);
      return openPptxDocument(repaired.buffer);
    });
    return { phase: 'showing', doc };
  } catch (error) {
    const { message, stack = '' } = errorOf(error);
    log('warn', `render failed: ${message}`, ` stack=${stack.slice(0, LOGGED_STACK_LENGTH)}`);
    return { phase: message.startsWith('PPTX zip limit exceeded') ? 'limit' : 'error', detail: message };
  }
}

const errorOf = (error: unknown) => (error instanceof Error ? error : new Error(String(error)));
