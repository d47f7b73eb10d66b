import { DRIVE_SPACE_FULL_CODE } from '#shared/drive/protocol';

/** A request that the drive refuses. */
export class DriveError extends Error {
  readonly status: number;
  readonly body: object;
  readonly #code: string;

  constructor(status: number, reason: string, errorCode = `2100${status}0`) {
    super(reason);
    this.status = status;
    this.#code = errorCode;
    this.body = {
      error: { errorDetail: [{ reason, errorCode, description: reason.toLowerCase().replaceAll('_', ' ') }] },
    };
  }

  /** The status and body for the alternate dialect. Only their code and reason tell a full drive and a name clash. */
  inOtherWords(): [status: number, body: object] {
    return [this.status === 409 ? 400 : this.status, { code: Number(this.#code), msg: this.message.toLowerCase() }];
  }
}

export const spaceFull = () => new DriveError(403, 'INSUFFICIENT_SPACE', String(DRIVE_SPACE_FULL_CODE));
export const sameName = () => new DriveError(409, 'SAME_FILENAME_NOT_ALLOWED');
export const notFound = () => new DriveError(404, 'FILE_NOT_FOUND');
export const invalid = () => new DriveError(400, 'PARAM_INVALID');
export const injected = (status: number) => new DriveError(status, 'INJECTED_FAILURE');
