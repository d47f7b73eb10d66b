/*
 * Makes a small video inside the browser, by recording a canvas that is painted over and over, and
 * hands its bytes to the test.
 */
import type { Page } from 'playwright-core';

/** Records about half a second of WebM. */
export async function recordVideo(page: Page): Promise<Buffer> {
  const bytes = await page.evaluate(async () => {
    const canvas = document.createElement('canvas');
    const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' });
    const context = canvas.getContext('2d')!;
    // The stream gets a new frame only when the canvas is painted.
    const painter = setInterval(() => context.fillRect(0, 0, 100, 100), 20);
    const chunks: Blob[] = [];
    // `push` returns the new length, so the fourth chunk stops the recorder.
    recorder.ondataavailable = ({ data }) => chunks.push(data) >= 4 && recorder.stop();
    recorder.start(100);
    await new Promise((resolve) => (recorder.onstop = resolve));
    clearInterval(painter);
    return [...new Uint8Array(await new Blob(chunks).arrayBuffer())];
  });
  return Buffer.from(bytes);
}
