import { DRIVE_SPACE_FULL_CODE } from '#shared/drive/protocol';

/** A request that the drive refuses. */
export class DriveError extends Error {
  readonly status: number;
  readonly body: object;

  constructor(status: number, reason: string, errorCode = `2100${status}0`) {
    super(reason);
    this.status = status;
    this.body = {
      error: { errorDetail: [{ reason, errorCode, description: reason.toLowerCase().replaceAll('_', ' ') }] },
    };
  }
}

export const spaceFull = () => new DriveError(403, 'INSUFFICIENT_SPACE', String(DRIVE_SPACE_FULL_CODE));
export const sameName = () => new DriveError(409, 'SAME_FILENAME_NOT_ALLOWED');
export const notFound = () => new DriveError(404, 'FILE_NOT_FOUND');
export const invalid = () => new DriveError(400, 'PARAM_INVALID');
export const injected = (status: number) => new DriveError(status, 'INJECTED_FAILURE');
