/*
 * Opens a Markdown report with 2 photos and one with 100, in turn, and takes two figures from each
 * opening: when the first photos appear, and how long another call has to wait until the last one
 * has appeared. All photos are copies of one generated image under different names. The link and
 * the first time pass between the separate evaluations through globals of the page, so the steps
 * of an opening must stay in order.
 */
import type { Page } from 'playwright-core';
import { LinkedFiles } from '../previews/linked-files.ts';
import type { TestComputer } from '../support/application.ts';
import { stopBridgeReports } from './bridge-reports.ts';
import type { Row } from './measure.ts';
import { slowestReply } from './slowest-reply.ts';

const RUNS = 3;
const MANY = 100;
/** As many as are in view. */
const FEW = 2;

/** Measures opening a report with photos of 12 megapixels, and going to its end. */
export async function measurePhotos(computer: TestComputer): Promise<Row[]> {
  const page = await computer.start();
  const files = await LinkedFiles.start(page);
  await stopBridgeReports(page);
  const photo = await takePhoto(page);
  const names = Array.from({ length: MANY }, (_, index) => `照片/${index}.jpg`);
  for (const name of names) await files.write(name, photo);
  for (const count of [FEW, MANY]) {
    // The blank line between the images puts each in a paragraph of its own.
    await files.write(
      `${count}.md`,
      names
        .slice(0, count)
        .map((name) => `![${name}](${name})`)
        .join('\n\n'),
    );
  }
  // A warm-up, whose result is dropped.
  await open(page, files, FEW);
  const many: Opening[] = [];
  const few: Opening[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    few.push(await open(page, files, FEW));
    many.push(await open(page, files, MANY));
  }
  await computer.closeWindow(page);
  const floor = `with ${FEW} photos`;
  return [
    {
      what: `report with ${MANY} photos: first ones shown`,
      unit: 'ms',
      figures: many.map(({ shown }) => shown),
      floor,
      floors: few.map(({ shown }) => shown),
      aim: { timesFloor: 1.5 },
    },
    {
      what: `report with ${MANY} photos: longest wait of another call`,
      unit: 'ms',
      figures: many.map(({ slowest }) => slowest),
      floor,
      floors: few.map(({ slowest }) => slowest),
      aim: { timesFloor: 2 },
    },
  ];
}

/**
 * Both values are in milliseconds and come from the same opening.
 */
interface Opening {
  /** When the first photos were shown. */
  shown: number;
  /** The slowest reply to another call, until the last photo was shown too. */
  slowest: number;
}

async function open(page: Page, files: LinkedFiles, count: number): Promise<Opening> {
  const link = await files.linkTo(`${count}.md`);
  // The script below is a string and can't be given an element, so it finds the link as a global.
  await link.evaluate((anchor) => Object.assign(globalThis, { anchor }));
  // `naturalWidth` is 0 until an image has loaded. With 2 photos the second loop ends at once,
  // because photo 1 is already shown. With 100 it scrolls to photo 99 again in every frame, since
  // images that load above it can push it away.
  const slowest = await page.evaluate<number>(
    slowestReply(`
      const isShown = (index) => document.querySelector('img[alt="照片/' + index + '.jpg"]')?.naturalWidth > 0;
      const start = performance.now();
      anchor.click();
      while (!isShown(0) || !isShown(${FEW - 1})) await new Promise(requestAnimationFrame);
      globalThis.shown = performance.now() - start;
      while (!isShown(${count - 1})) {
        document.querySelector('[alt="照片/${count - 1}.jpg"], [aria-label="照片/${count - 1}.jpg"]').scrollIntoView();
        await new Promise(requestAnimationFrame);
      }`),
  );
  // The script has set this global by the time its evaluation resolves.
  return { shown: await page.evaluate<number>('shown'), slowest };
}

/** Noise, which makes the file as large as a camera's. */
async function takePhoto(page: Page): Promise<Buffer> {
  const base64 = await page.evaluate(async () => {
    // 4000 × 3000 pixels are the 12 megapixels.
    const canvas = new OffscreenCanvas(4000, 3000);
    const context = canvas.getContext('2d')!;
    const pixels = context.createImageData(canvas.width, canvas.height);
    // Every fourth byte is the opacity and stays at 255: bytes 0 to 2 are random colours, byte 3
    // is opaque, and so on.
    for (let at = 0; at < pixels.data.length; at += 1) pixels.data[at] = at % 4 === 3 ? 255 : Math.random() * 256;
    context.putImageData(pixels, 0, 0);
    const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.5 });
    const reader = new FileReader();
    // An evaluation can return text but not a blob, so the file leaves the page as base64, the
    // part of the data URL after the comma.
    reader.readAsDataURL(blob);
    await new Promise((resolve) => reader.addEventListener('load', resolve));
    return (reader.result as string).split(',')[1]!;
  });
  return Buffer.from(base64, 'base64');
}
