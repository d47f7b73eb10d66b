import { delay } from '#shared/lib/async';
import { zarn } from '../../../bridge/zarn.ts';

const TIMEOUT_MS = 3000;

let families: Promise<string[]> | undefined;

/** Resolves to the installed font families, or to none. Only a list that isn't empty is kept. */
export function loadSystemFontFamilies(): Promise<string[]> {
  const page = window as { queryLocalFonts?(): Promise<{ family: string }[]> };
  if (!page.queryLocalFonts) return Promise.resolve([]);
  families ??= Promise.race([zarn.window.allowLocalFonts().then(() => page.queryLocalFonts!()), delay(TIMEOUT_MS)])
    .catch(() => undefined)
    .then((fonts) => {
      const names = [...new Set((fonts ?? []).map(({ family }) => family))].filter(Boolean);
      if (names.length === 0) families = undefined;
      return names.toSorted(new Intl.Collator('zh-Hans-CN').compare);
    });
  return families;
}
