/*
 * Gives the connector tests a shared signing key, temporary folders, signed releases and a manager
 * that trusts that key. Folders and managers register their own cleanup with onTestFinished, so
 * these helpers have to be called while a test is running.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { type ConnectorSource, type PackOptions, packConnector } from '../../../../dev/connectors/pack.ts';
import { createSigningKey } from '../../../../dev/connectors/signing-key.ts';
import type { ConnectorManagerOptions } from '../manager/options.ts';
import { createTestManager } from './manager.ts';

export const KEY = createSigningKey();

export function temporaryFolder(): string {
  // The temporary folder may be reached through a link, as on macOS, so the real path is used.
  const dir = realpathSync(mkdtempSync(join(tmpdir(), 'connectors-')));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true, maxRetries: 3 }));
  return dir;
}

/** Release `n` of a connector has the version "n.0.0". */
export function release(source: ConnectorSource, n = 1, options?: PackOptions): Buffer {
  // The options come last, so a test can give version 1.0.0 the sequence 3.
  return packConnector({ ...source, version: `${n}.0.0` }, KEY, { releaseSequence: n, ...options });
}

export function setUpManager(options: Partial<ConnectorManagerOptions> = {}, dir = temporaryFolder()) {
  const fixture = createTestManager(dir, { trustKeys: [KEY.trusted], ...options });
  onTestFinished(() => fixture.manager.invalidateSession());
  return {
    ...fixture,
    dir,
    async install(source: ConnectorSource, n = 1) {
      fixture.offer(source.id, release(source, n));
      // A later release of a known connector must be found by an update check before it is
      // installed.
      if (n > 1 && fixture.entry(source.id)) await fixture.manager.checkUpdate(source.id);
      return fixture.manager.install(source.id);
    },
  };
}
