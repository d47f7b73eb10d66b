import { afterEach, expect, test, vi } from 'vitest';
import type { OfficeKind } from '#shared/files/office-messages';
import { defaultConverterProbe } from './converter-probe.ts';
import { Reporter } from './reporter.ts';

const FILE = import.meta.filename;
const DENIED = new Error('错误 5');

/** The keys of the registry are the last segment of a path and its view. An error is thrown. */
function probeOf(kind: OfficeKind, registry: Record<string, string | Error>, sofficePaths = ['gone']) {
  const reads: string[] = [];
  function readRegistryText(key: string, view: string): string | undefined {
    reads.push(`${key.split('\\').at(-1)} ${view}`);
    const found = registry[reads.at(-1)!];
    if (found instanceof Error) throw found;
    return found;
  }
  return { reads, probe: defaultConverterProbe(kind, { readRegistryText, sofficePaths }, new Reporter(() => {})) };
}

afterEach(() => void vi.useRealTimers());

test.each<[OfficeKind, Record<string, string | Error>, object]>([
  [
    'docx',
    { 'winword.exe 32': ` "${FILE}" `, 'wps.exe 64': FILE, 'soffice.exe 64': FILE },
    { status: 'found', progId: 'Word.Application', soffice: FILE },
  ],
  [
    'docx',
    { 'winword.exe 64': 'gone', 'wps.exe 32': DENIED, 'KWps.Application 64': 'KWPS.Application.9' },
    { status: 'found', progId: 'KWps.Application' },
  ],
  ['docx', { 'KWps.Application 64': 'other' }, { status: 'missing' }],
  ['docx', { 'wps.exe 32': DENIED }, { status: 'error', errors: [expect.stringMatching(/wps\.exe: 错误 5$/)] }],
  ['pptx', { 'soffice.exe 64': FILE }, { status: 'missing' }],
])('finds the converter for %s in %j', async (kind, registry, expected) => {
  expect(await probeOf(kind, registry).probe.probe()).toEqual(expected);
});

test('concurrent and later probes share one query until it is invalidated', async () => {
  const { probe, reads } = probeOf('docx', {}, ['gone', FILE]);
  await Promise.all([probe.probe(), probe.probe()]);
  expect([(await probe.probe()).soffice, reads.length]).toEqual([FILE, 10]);
  probe.invalidate();
  await probe.probe();
  expect(reads).toHaveLength(20);
});

test('an answer expires after a minute, and a failure after 10 seconds', async () => {
  vi.useFakeTimers();
  const registry: Record<string, string | Error> = { 'POWERPNT.EXE 64': DENIED };
  const { probe } = probeOf('pptx', registry);
  for (const [found, status, lifeMs] of [
    [FILE, 'error', 10_000],
    ['gone', 'found', 60_000],
  ] as const) {
    expect(await probe.probe()).toMatchObject({ status });
    registry['POWERPNT.EXE 64'] = found;
    await vi.advanceTimersByTimeAsync(lifeMs - 1);
    expect(await probe.probe()).toMatchObject({ status });
    await vi.advanceTimersByTimeAsync(2);
  }
  expect(await probe.probe()).toEqual({ status: 'missing' });
});
