/*
 * Hands a picture to an image at once if browsers can show it, and otherwise after an asynchronous
 * conversion.
 */
import { useEffect } from 'react';
import { useDerivedState } from '../use-derived-state.ts';
import { type DisplayablePicture, displayablePicture, isForeignPicture } from './convert-picture.ts';

/** Returns what an image element can show. Undefined while the picture is being converted. */
export function useDisplayablePicture(url: string): DisplayablePicture | undefined {
  const [converted, setConverted] = useDerivedState<DisplayablePicture>(url);
  const isForeign = isForeignPicture(url);
  useEffect(() => {
    if (!isForeign) return;
    // A conversion that finishes after the URL has changed is dropped, so it can't replace the
    // newer picture.
    let isCurrent = true;
    void displayablePicture(url).then((shown) => isCurrent && setConverted(shown));
    return () => {
      isCurrent = false;
    };
  }, [url, isForeign, setConverted]);
  return isForeign ? converted : { url };
}
