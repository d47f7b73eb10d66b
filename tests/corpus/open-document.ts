import type { Page, Request } from 'playwright-core';
import type { LinkedFiles } from '../previews/linked-files.ts';

const CONTENT =
  'section.docx, .pdf-page canvas, [role="tabpanel"], .zarn-pptx-stage [data-zarn-pptx-render-surface] > *';
/** Pictures and chart animations give no sign when they are done. */
const SETTLE_MS = 500;

interface Result {
  /** "FAILED" is a hang, a crash, an uncaught error or a network request. */
  outcome: 'opened' | 'refused' | 'FAILED';
  milliseconds: number;
  detail: string;
}

/** Opens a file of the workspace in the dock and saves a screenshot of its preview. */
export async function openDocument(
  { page, files }: { page: Page; files: LinkedFiles },
  name: string,
  screenshot: string,
): Promise<Result> {
  const problems: string[] = [];
  const onError = (error: Error) => void problems.push(`uncaught: ${error.message}`);
  const onRequest = (request: Request) => {
    const { protocol, origin, href } = new URL(request.url());
    if (protocol.startsWith('http') && origin !== new URL(page.url()).origin) problems.push(`requested ${href}`);
  };
  page.on('pageerror', onError).on('request', onRequest);

  let milliseconds = 0;
  let message: string | undefined;
  try {
    const link = await files.linkTo(name);
    const start = performance.now();
    await link.click();
    const refusal = files.preview.getByRole('alert').or(files.preview.filter({ hasText: '无法预览该文件' }));
    await files.preview.locator(CONTENT).or(refusal).first().waitFor({ state: 'attached' });
    milliseconds = Math.round(performance.now() - start);
    if ((await files.preview.locator(CONTENT).count()) === 0) message = await refusal.first().innerText();
    await page.waitForTimeout(SETTLE_MS);
    await files.preview.screenshot({ path: screenshot });
  } catch (error) {
    problems.push(String(error).split('\n')[0]!);
  }
  page.off('pageerror', onError).off('request', onRequest);

  if (problems.length > 0) return { outcome: 'FAILED', milliseconds, detail: problems.join('; ') };
  return { outcome: message ? 'refused' : 'opened', milliseconds, detail: message?.replace(/\s+/g, ' ') ?? '' };
}
