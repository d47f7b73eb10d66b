import { join } from 'node:path';
import { ATTACHED_SUBDIR } from '#shared/drive/files';

export interface DriveFolders {
  downloads: string;
  /** The copies in which the user reads and edits cloud files. */
  opened: string;
  /** The copies that were sent with messages. */
  attached: string;
}

/** The folders that receive files of the drive. The window may show and open what they hold. */
export const driveFolders = (userRoot: string): DriveFolders => ({
  downloads: join(userRoot, 'downloads', 'cloud-drive'),
  opened: join(userRoot, 'downloads', 'cloud-drive-opened'),
  attached: join(userRoot, 'downloads', ATTACHED_SUBDIR),
});
