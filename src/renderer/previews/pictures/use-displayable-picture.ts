import { useEffect, useState } from 'react';
import { displayablePicture, isForeignPicture } from './convert-picture.ts';

/** Returns a source for an image element. Undefined while the picture is being converted. */
export function useDisplayablePicture(url: string): string | undefined {
  const [converted, setConverted] = useState<{ url: string; shown: string }>();
  const isForeign = isForeignPicture(url);
  useEffect(() => {
    if (!isForeign) return;
    let isCurrent = true;
    void displayablePicture(url).then((shown) => isCurrent && setConverted({ url, shown }));
    return () => {
      isCurrent = false;
    };
  }, [url, isForeign]);
  if (!isForeign) return url;
  return converted?.url === url ? converted.shown : undefined;
}
