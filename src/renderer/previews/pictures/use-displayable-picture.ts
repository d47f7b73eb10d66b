import { useEffect } from 'react';
import { useDerivedState } from '../use-derived-state.ts';
import { displayablePicture, isForeignPicture } from './convert-picture.ts';

/** Returns a source for an image element. Undefined while the picture is being converted. */
export function useDisplayablePicture(url: string): string | undefined {
  const [converted, setConverted] = useDerivedState<string>(url);
  const isForeign = isForeignPicture(url);
  useEffect(() => {
    if (!isForeign) return;
    let isCurrent = true;
    void displayablePicture(url).then((shown) => isCurrent && setConverted(shown));
    return () => {
      isCurrent = false;
    };
  }, [url, isForeign, setConverted]);
  return isForeign ? converted : url;
}
