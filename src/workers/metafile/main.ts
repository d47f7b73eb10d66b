// A web worker that turns EMF and WMF pictures into PNG, since a large drawing takes seconds.
import { convertMetafileToDataUrl } from 'emf-converter';

const MAX_WIDTH = 1600;

addEventListener('message', ({ data: { id, bytes } }: MessageEvent<{ id: number; bytes: Uint8Array }>) => {
  convertMetafileToDataUrl(bytes, { maxWidth: MAX_WIDTH })
    .catch(() => null)
    .then((url) => postMessage({ id, url: url ?? undefined }))
    .catch(reportError);
});
