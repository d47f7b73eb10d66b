/*
 * Measures how long the first slide of a 100-slide presentation takes to appear, compared with the
 * first of a 5-slide one. Both files are built from the same kind of slide, so they differ only in
 * length. After one opening that isn't measured, the short and the long file are opened in turn,
 * so a slow moment of the machine is likely to touch both lists.
 */
import { LinkedFiles } from '../previews/linked-files.ts';
import { pptxOf, table, textShape } from '../previews/slide-fixtures.ts';
import type { TestComputer } from '../support/application.ts';
import { switchDockPlugins } from '../support/dock-plugins.ts';
import type { Row } from './measure.ts';

const RUNS = 5;
const LONG = 100;
const SHORT = 5;

/** Measures opening a long presentation. */
export async function measureSlides(computer: TestComputer): Promise<Row[]> {
  const page = await computer.start();
  await switchDockPlugins(page, { off: ['ppt-editor'] });
  const files = await LinkedFiles.start(page);
  const rows = Array.from({ length: 5 }, (_, index) => [`地区 ${index + 1}`, '第四季度', `${index * 70} 万元`]);
  for (const count of [SHORT, LONG]) {
    const slides = Array.from(
      { length: count },
      (_, index) => textShape(`各地区销售额 ${index + 1}`, [80, 60, 1120, 100]) + table(rows, [80, 200, 1110, 400]),
    );
    await files.write(`${count}.pptx`, pptxOf(slides));
  }
  // The first one also loads the viewer.
  await timeFirstSlide(files, SHORT);
  const figures: number[] = [];
  const floors: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    floors.push(await timeFirstSlide(files, SHORT));
    figures.push(await timeFirstSlide(files, LONG));
  }
  await switchDockPlugins(page, {});
  await computer.closeWindow(page);
  const what = `Presentation: first of ${LONG} slides`;
  return [{ what, unit: 'ms', figures, floor: `first of ${SHORT}`, floors, aim: { timesFloor: 1.5 } }];
}

/**
 * Finds the link before the clock starts, and takes the time inside the page, so neither the
 * search nor the call to the page counts. Every slide holds a table, which is why a table in the
 * stage shows that a slide has been drawn.
 */
async function timeFirstSlide(files: LinkedFiles, count: number): Promise<number> {
  const link = await files.linkTo(`${count}.pptx`);
  return link.evaluate(async (anchor: HTMLElement) => {
    const start = performance.now();
    anchor.click();
    while (!document.querySelector('.zarn-pptx-stage table')) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  });
}
