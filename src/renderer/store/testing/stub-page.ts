import { vi } from 'vitest';
import { createMemoryStorage } from './open-window.ts';
import { ScriptedCore } from './scripted-core.ts';

/** For modules that use the stores of the page itself. Import them after the call, and call `vi.unstubAllGlobals` at the end. */
export function stubPage(core = new ScriptedCore()): ScriptedCore {
  vi.resetModules();
  vi.stubGlobal('zarn', core.zarn);
  vi.stubGlobal('localStorage', createMemoryStorage());
  vi.stubGlobal('sessionStorage', createMemoryStorage());
  return core;
}
