import { windowsLibrary } from './library.ts';

const gdiplus = windowsLibrary('gdiplus.dll', {
  GdiplusStartup: 'int32_t (_Out_ intptr_t *token, const uint8_t *input, void *output)',
  GdipCreateBitmapFromFile: 'int32_t (str16 path, _Out_ intptr_t *picture)',
  GdipGetImageThumbnail:
    'int32_t (intptr_t picture, uint32_t width, uint32_t height, _Out_ intptr_t *scaled, void *abort, void *data)',
  GdipCreateHICONFromBitmap: 'int32_t (intptr_t picture, _Out_ intptr_t *icon)',
  GdipDisposeImage: 'int32_t (intptr_t picture)',
});

const VERSION_1 = Buffer.alloc(24);
VERSION_1.writeUInt32LE(1);

/** Returns the handle of an icon with the picture, scaled to a square. The file stays free to be replaced. */
export function loadIcon(path: string, size: number): number {
  receive((token) => gdiplus.GdiplusStartup(token, VERSION_1, null));
  const picture = receive((handle) => gdiplus.GdipCreateBitmapFromFile(path, handle));
  const scaled = receive((handle) => gdiplus.GdipGetImageThumbnail(picture, size, size, handle, null, null));
  const icon = receive((handle) => gdiplus.GdipCreateHICONFromBitmap(scaled, handle));
  gdiplus.GdipDisposeImage(scaled);
  gdiplus.GdipDisposeImage(picture);
  return icon;
}

function receive(run: (handle: [number]) => number): number {
  const handle: [number] = [0];
  const status = run(handle);
  if (status !== 0) throw new Error(`托盘图标无法读取（状态 ${status}）`);
  return handle[0];
}
