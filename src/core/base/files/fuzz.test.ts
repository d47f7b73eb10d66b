/*
 * Feeds mutated archives to `readZip` and reads every entry it reports to the end. Damage may be
 * refused only with a code that starts with `ZIP_`.
 */
import { buffer } from 'node:stream/consumers';
import { zipSync } from 'fflate';
import { fuzz, withCode } from '#shared/testing/fuzz';
import { mutatedBytes } from '#shared/testing/mutate';
import { readZip } from './zip-reader.ts';

const files = { 'a/SKILL.md': Buffer.from('text '.repeat(40)), 'a/b/说明.txt': Buffer.from('x') };
/**
 * Level 0 stores the files and level 6 compresses them, so both kinds are mutated.
 */
const archives = ([0, 6] as const).map((level) => zipSync(files, { level, mtime: '2026-01-01' }));

fuzz(
  'archives',
  mutatedBytes(...archives),
  (bytes) => readZip(Buffer.from(bytes), async ({ open }) => void (await buffer(await open()))),
  { refuses: withCode(/^ZIP_/) },
);
