import { CLOUD_FILES_ROOT_ID, type DriveFailure } from '#shared/drive/files';
import type { DriveProvider } from '../rest/listing.ts';
import type { DriveVersion } from '../rest/replies.ts';
import type { LocalCopy } from './local-copies.ts';

export interface DrivePlace {
  parentId?: string;
  fileName: string;
}

function findIn(provider: DriveProvider, { parentId = CLOUD_FILES_ROOT_ID, fileName }: DrivePlace) {
  return provider.child(parentId, fileName);
}

/** Returns whether the file at `place` is the one that the copy was made from. */
export async function isOriginalAt(provider: DriveProvider, copy: LocalCopy, place: DrivePlace): Promise<boolean> {
  const found = await findIn(provider, place);
  return 'id' in found && found.id === copy.id;
}

/** Returns where the copy's file is now. It may have been renamed or moved since the user opened it at `place`. */
export async function findOriginal(provider: DriveProvider, copy: LocalCopy, place: DrivePlace): Promise<DrivePlace> {
  if (await isOriginalAt(provider, copy, place)) return place;
  const file = await provider.file(copy.id).catch(() => undefined);
  if (!file?.name) return place;
  const current = { parentId: file.parentId ?? place.parentId, fileName: file.name };
  // The drive may also describe a deleted file.
  return (await isOriginalAt(provider, copy, current)) ? current : place;
}

/**
 * Returns why an upload would replace something else than the version that the copy was made from. `sent` is the copy as
 * it is now if that may have been stored already, by a request whose reply was lost.
 */
export async function findConflict(
  provider: DriveProvider,
  copy: LocalCopy | undefined,
  place: DrivePlace,
  isInDrive: (copy: LocalCopy, stored: DriveVersion) => Promise<boolean | DriveFailure>,
  sent?: LocalCopy,
): Promise<DriveFailure | undefined> {
  const replaced = await findIn(provider, place);
  if ('error' in replaced) return { ok: false, ...replaced };
  if (replaced.id === null) return undefined;
  const version = replaced.id === copy?.id && (await provider.describe(replaced.id));
  if (version && 'error' in version) return { ok: false, ...version };
  const isUnchanged =
    version && ((await isInDrive(copy, version)) || (sent !== undefined && (await isInDrive(sent, version))));
  if (typeof isUnchanged === 'object') return isUnchanged;
  return isUnchanged ? undefined : { ok: false, error: '云空间里的文件在别处修改过', changedInDrive: true };
}
