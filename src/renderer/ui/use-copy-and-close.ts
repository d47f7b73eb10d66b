import { useEffect, useEffectEvent, useState } from 'react';
import { copyTextToClipboard } from './clipboard.ts';

const CLOSE_DELAY_MS = 180;

/** For a menu item that briefly confirms the copy before its menu closes. `copy` resolves to whether it worked. */
export function useCopyAndClose(onClose: () => void) {
  const [isCopied, setCopied] = useState(false);
  const close = useEffectEvent(onClose);

  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(() => close(), CLOSE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);

  async function copy(text: string): Promise<boolean> {
    try {
      await copyTextToClipboard(text);
    } catch {
      return false;
    }
    setCopied(true);
    return true;
  }

  return { isCopied, copy };
}
