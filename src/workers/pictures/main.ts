// A web worker that turns pictures that browsers can't show into PNG, since a large one takes seconds.
import { withoutSecondDrawing } from './emf-records.ts';

const MAX_METAFILE_WIDTH = 1600;

async function convert(bytes: Uint8Array<ArrayBuffer>): Promise<object | undefined> {
  const isTiff = (bytes[0] === 0x49 && bytes[1] === 0x49) || (bytes[0] === 0x4d && bytes[1] === 0x4d);
  if (isTiff) return (await import('./tiff.ts')).convertTiff(bytes.buffer);
  const { convertMetafileToDataUrl } = await import('emf-converter');
  const url = await convertMetafileToDataUrl(withoutSecondDrawing(bytes), { maxWidth: MAX_METAFILE_WIDTH });
  return url ? { url } : undefined;
}

addEventListener('message', ({ data: { id, bytes } }: MessageEvent<{ id: number; bytes: Uint8Array<ArrayBuffer> }>) => {
  convert(bytes)
    .catch(() => undefined)
    .then((picture) => postMessage({ id, picture }))
    .catch(reportError);
});
