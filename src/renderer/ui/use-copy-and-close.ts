import { useEffect, useEffectEvent, useState } from 'react';

const CLOSE_DELAY_MS = 180;

/** For a menu item that briefly confirms a copy before its menu closes. `confirm` resolves to whether the copy worked. */
export function useCopyAndClose(onClose: () => void) {
  const [isCopied, setCopied] = useState(false);
  const close = useEffectEvent(onClose);

  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(() => close(), CLOSE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);

  async function confirm(copying: Promise<void>): Promise<boolean> {
    try {
      await copying;
    } catch {
      return false;
    }
    setCopied(true);
    return true;
  }

  return { isCopied, confirm };
}
