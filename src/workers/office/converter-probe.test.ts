import { afterEach, expect, test, vi } from 'vitest';
import type { OfficeKind } from '#shared/files/office-messages';
import type { RegistryRead } from '#shell/platform/office';
import { defaultConverterProbe } from './converter-probe.ts';
import { Reporter } from './reporter.ts';

const FILE = import.meta.filename;
const found = (value: string): RegistryRead => ({ status: 'found', code: 0, value, type: 1 });
const DENIED: RegistryRead = { status: 'error', code: 5, message: '' };

/** The keys of the registry are the last segment of a path and its view. */
function probeOf(
  kind: OfficeKind,
  registry: Record<string, RegistryRead | Promise<RegistryRead>>,
  sofficePaths = ['gone'],
) {
  const reads: string[] = [];
  async function readRegistryDefaultValue({ subKey, view }: { subKey: string; view: string }): Promise<RegistryRead> {
    reads.push(`${subKey.split('\\').at(-1)} ${view}`);
    return registry[reads.at(-1)!] ?? { status: 'missing', code: 2 };
  }
  return {
    reads,
    probe: defaultConverterProbe(kind, { readRegistryDefaultValue, sofficePaths }, new Reporter(() => {})),
  };
}

afterEach(() => void vi.useRealTimers());

test.each<[OfficeKind, Record<string, RegistryRead>, object]>([
  [
    'docx',
    { 'winword.exe 32': found(` "${FILE}" `), 'wps.exe 64': found(FILE), 'soffice.exe 64': found(FILE) },
    { status: 'found', progId: 'Word.Application', soffice: FILE },
  ],
  [
    'docx',
    { 'winword.exe 64': found('gone'), 'wps.exe 32': DENIED, 'KWps.Application 64': found('KWPS.Application.9') },
    { status: 'found', progId: 'KWps.Application' },
  ],
  ['docx', { 'KWps.Application 64': found('other') }, { status: 'missing' }],
  ['docx', { 'wps.exe 32': DENIED }, { status: 'error', errors: [expect.stringMatching(/wps\.exe: 5$/)] }],
  ['pptx', { 'soffice.exe 64': found(FILE) }, { status: 'missing' }],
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

test('an expired answer is returned at once, and renewed for the next probe', async () => {
  vi.useFakeTimers();
  const registry: Record<string, RegistryRead | Promise<RegistryRead>> = { 'POWERPNT.EXE 64': found(FILE) };
  const { probe } = probeOf('pptx', registry);
  const first = await probe.probe();
  await vi.advanceTimersByTimeAsync(60_001);
  registry['POWERPNT.EXE 64'] = new Promise((resolve) => setTimeout(resolve, 1000, found('gone')));
  expect(await probe.probe()).toBe(first);
  await vi.advanceTimersByTimeAsync(1000);
  await vi.waitFor(async () => expect(await probe.probe()).toEqual({ status: 'missing' }));
});

test('a hung registry query is not repeated until 10 seconds after it ends', async () => {
  vi.useFakeTimers();
  const hung = new Promise<RegistryRead>((resolve) => setTimeout(resolve, 60_000, DENIED));
  const { probe, reads } = probeOf('pptx', { 'POWERPNT.EXE 64': hung });
  void probe.probe();
  for (const waitMs of [59_000, 10_000]) {
    await vi.advanceTimersByTimeAsync(waitMs);
    expect(await probe.probe()).toEqual({ status: 'error', errors: [expect.stringMatching(/EXE: 1460$/)] });
  }
  expect(reads).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(1001);
  expect((await probe.probe()).errors?.[0]).toMatch(/EXE: 5$/);
});
