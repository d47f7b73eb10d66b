import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { removePath } from '#core/base';
import { isReadFailure } from '../errors.ts';
import { lstatIfPresent, safeAncestors } from '../package/files.ts';
import { type ConnectorPackageDescriptor, isCliPackage, readPreparedPackageV2 } from '../package/read.ts';
import {
  RECEIPT_FILE,
  RELEASE_FILE,
  RELEASE_MAX_BYTES,
  SIGNATURE_BYTES,
  SIGNATURE_FILE,
  type Verification,
  verifyPackageReleaseV2,
} from '../package/release.ts';
import { sha256 } from '../package/values.ts';
import { boundedFile, extractSigned } from './archive.ts';
import { atomicJson, publishDirectory } from './durable.ts';
import { locked } from './lock.ts';
import { advanceTrust, assertReleaseProgress, readTrust } from './trust.ts';

/** Verifies a downloaded package and publishes it as a version folder, which is never changed afterwards. */
export async function preparePackageV2(
  archive: Buffer,
  packagesRoot: string,
  id: string,
  options: Verification,
): Promise<ConnectorPackageDescriptor> {
  const releaseBytes = await boundedFile(archive, RELEASE_FILE, RELEASE_MAX_BYTES, options);
  const signature = await boundedFile(archive, SIGNATURE_FILE, SIGNATURE_BYTES, options);
  const release = verifyPackageReleaseV2(releaseBytes, signature, id, options);
  const releaseDigest = sha256(releaseBytes);
  const digest = sha256(Buffer.concat([releaseBytes, signature]));
  const directory = join(packagesRoot, id, 'versions', `${release.version}--${digest.slice(0, 20)}`);
  const trustFile = join(packagesRoot, id, 'trust.json');
  // One name is enough under the lock, and the next install clears what a crash left there.
  const stage = join(packagesRoot, id, 'staging');

  async function unpack(): Promise<ConnectorPackageDescriptor> {
    await removePath(stage);
    try {
      await mkdir(dirname(join(stage, RELEASE_FILE)), { recursive: true });
      await writeFile(join(stage, RELEASE_FILE), releaseBytes);
      await writeFile(join(stage, SIGNATURE_FILE), signature);
      await writeFile(join(stage, RECEIPT_FILE), JSON.stringify({ schemaVersion: 2, releaseDigest, digest }));
      await extractSigned(archive, release.files, stage, options);
      const pack = await readPreparedPackageV2(stage, id, options);
      // An archive made on Windows has no mode bits.
      if (isCliPackage(pack)) await chmod(join(stage, pack.config.runtime.entry), 0o755);
      await mkdir(dirname(directory), { recursive: true });
      // Something is there only if it was changed on disk.
      await removePath(directory);
      await publishDirectory(stage, directory, options);
      return { ...pack, directory };
    } finally {
      await removePath(stage);
    }
  }

  /** Returns undefined if the version isn't in the store, or was changed there. */
  async function readPublished(): Promise<ConnectorPackageDescriptor | undefined> {
    if (!(await lstatIfPresent(directory))) return undefined;
    return readPreparedPackageV2(directory, id, options).catch((error: unknown) => {
      options.signal?.throwIfAborted();
      if (isReadFailure(error)) throw error;
      return undefined;
    });
  }

  return locked(packagesRoot, async () => {
    options.signal?.throwIfAborted();
    await safeAncestors(directory);
    const trust = await readTrust(trustFile);
    assertReleaseProgress(trust, release, releaseDigest);
    const pack = (await readPublished()) ?? (await unpack());
    atomicJson(trustFile, advanceTrust(trust, release, releaseDigest));
    return pack;
  });
}
