import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import systemPath, { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { expect, onTestFinished, test } from 'vitest';
import { FolderRules } from '#core/workspaces';
import { createPlatform } from '#shell';
import { OfficeConversionClient } from '../../src/core/previews/office/conversion-client.ts';
import { PreviewEncoder } from '../../src/core/previews/office/encoder.ts';
import { OfficeReader } from '../../src/core/previews/office/office-reader.ts';
import { wordDocument } from '../support/office.ts';
import { processesOf } from '../support/processes.ts';

const WORKERS = join(import.meta.dirname, '../..', process.env.ZARN_BUILD_DIR ?? 'build', 'workers');

// A thread can't be killed from outside the application, so this test runs the built workers itself.
test.runIf(process.platform === 'linux')(
  'a killed worker leaves no converter, and the document still shows',
  async () => {
    const dir = await mkdtemp(join(tmpdir(), 'conversion-'));
    const document = wordDocument(['季度报告']);
    await writeFile(join(dir, 'a.docx'), document);
    await writeFile(join(dir, 'soffice'), '#!/bin/sh\nsleep 600 & wait\n', { mode: 0o755 });
    const log: string[] = [];
    const threads: Worker[] = [];
    const start = (name: string) => {
      const env = { PATH: `${dir}:${process.env.PATH}` };
      threads.push(
        new Worker(join(WORKERS, name), { env, workerData: { cacheDir: join(dir, 'cache'), tempRoot: dir } }),
      );
      return threads.at(-1)!;
    };
    onTestFinished(async () => {
      await Promise.all(threads.map((thread) => thread.terminate()));
      await rm(dir, { recursive: true, force: true });
    });
    const platform = createPlatform({ dataDir: dir });
    const client = new OfficeConversionClient({
      startWorker: () => start('office.js'),
      killTree: (pid) => platform.killTree(pid),
      log: (line) => log.push(line),
    });
    const encoder = new PreviewEncoder(() => start('encoder.js'));
    const reader = new OfficeReader({ client, encoder, logOfficePreview: () => {} });
    const scope = { folders: new FolderRules(systemPath), hostPath: dir, admit: async () => {} };
    const preview = () =>
      reader.readWorkspaceOfficePreview(scope, 'a.docx', {
        startedAt: performance.now(),
        signal: new AbortController().signal,
      });

    const first = preview();
    await expect.poll(() => log.join('\n'), { timeout: 60_000 }).toContain('"state":"pid"');
    expect(processesOf(dir)).not.toEqual([]);
    await threads[0]!.terminate();

    const raw = { ok: true, kind: 'binary', content: Buffer.from(document).toString('base64') };
    expect(await first).toMatchObject(raw);
    expect(await preview()).toMatchObject(raw);
    await expect(client.close()).rejects.toThrow('仍有操作状态未确认');
    expect(processesOf(dir)).toEqual([]);
  },
);
