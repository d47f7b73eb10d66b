import { debugSetting } from '#core/base';
import type { SlideAutomation } from '#shell/platform/office';
import type { PptComEditorDeps, PptComOutcome } from './ppt-com-editor-service.ts';

/** In a debug build, a Node program can take the place of the office application. */
function developmentAutomation(): SlideAutomation | undefined {
  const runner = debugSetting('OFFICE_RUNNER');
  if (!runner) return undefined;
  return { script: '', command: (_script, job) => [process.execPath, [runner, job]], spareTempFolders: [] };
}

/** Loads the service on first use. */
export async function applySlideEdits(
  deps: PptComEditorDeps,
  absolutePath: string,
  operations: unknown,
): Promise<PptComOutcome> {
  const { PptComEditorService } = await import('./ppt-com-editor-service.ts');
  const automation = developmentAutomation() ?? deps.automation;
  return new PptComEditorService({ ...deps, automation }).apply({ absolutePath, operations });
}
