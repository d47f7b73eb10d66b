/*
 * Times how long the window waits for the PDF preview of a new Word document, with a direct run of
 * soffice on the same file as the floor. Previews are requested by workspace, so the folder of
 * documents is registered as one first and removed at the end. Without LibreOffice there are no
 * rows, only a logged reason.
 */
import { execFile } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import type { ZarnApi } from '#shared/bridge/contract';
import type { TestComputer } from '../support/application.ts';
import { whyNoLibreOffice, wordDocument } from '../support/office.ts';
import type { Row } from './measure.ts';

/**
 * This only informs the type checker. The functions that use the global run in the page, where it
 * exists.
 */
declare const zarn: ZarnApi;

const RUNS = 5;
const PARAGRAPHS = 500;

/** Measures from the window's request until it has the PDF of a document that isn't in the cache. */
export async function measureConversion(computer: TestComputer): Promise<Row[]> {
  const reason = whyNoLibreOffice();
  if (reason) {
    console.log(`Skipped: ${reason}`);
    return [];
  }
  const folder = join(computer.dir, 'conversion');
  await mkdir(folder);
  const page = await computer.start({ ZARN_OFFICE_CONVERT: 'on', ZARN_DOCX_WARM: '0' });
  await page.waitForFunction(() => 'zarn' in window);
  const workspaceId = await page.evaluate(async (path) => (await zarn.workspaces.create('转换', path)).id, folder);
  // LibreOffice allows one running instance per profile. With a profile of its own, the direct run
  // can't be handed over to an instance that the application has started.
  const profile = `-env:UserInstallation=${pathToFileURL(join(computer.dir, 'soffice-profile')).href}`;

  const figures: number[] = [];
  const floors: number[] = [];
  // The first run creates LibreOffice's profiles.
  for (let run = 0; run <= RUNS; run += 1) {
    const file = join(folder, `${run}.docx`);
    await writeFile(file, wordDocument(Array.from({ length: PARAGRAPHS }, (_, line) => `第 ${line} 段，季度报告。`)));
    const startedAt = performance.now();
    // The direct run has finished before the window asks, so the two conversions don't compete for
    // the processor.
    await promisify(execFile)('soffice', [profile, '--headless', '--convert-to', 'pdf', '--outdir', folder, file]);
    const floor = performance.now() - startedAt;
    // Playwright sends the function to the page as source text, so it can use only its argument
    // and the page's globals.
    const figure = await page.evaluate(timePdfPreview, { workspaceId, file });
    if (run === 0) continue;
    floors.push(floor);
    figures.push(figure);
  }
  await page.evaluate((id) => zarn.workspaces.remove(id), workspaceId);
  await computer.closeWindow(page);
  const what = `Conversion: a document of ${PARAGRAPHS} paragraphs`;
  return [{ what, unit: 'ms', figures, floor: 'soffice alone', floors, aim: { timesFloor: 1.2 } }];
}

/** Runs in the page. A request that misses the conversion's budget is repeated, and joins the running conversion. */
async function timePdfPreview({ workspaceId, file }: { workspaceId: string; file: string }): Promise<number> {
  // The clock starts once, before the first attempt, so repeated requests add to the time. After
  // ten attempts without a PDF, the measurement fails.
  const startedAt = performance.now();
  for (let attempt = 0; attempt < 10; attempt += 1) {
    const result = await zarn.files.readPreview(workspaceId, file);
    if (result.ok && result.kind === 'pdf') return performance.now() - startedAt;
  }
  throw new Error('The document was not converted');
}
