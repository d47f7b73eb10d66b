export type RangeFault = 'cut' | 'lost-reply' | 'silent' | 'full' | 401 | 500;
export type ContentFault = 'cut' | 'stall' | 403 | 410 | 500;

export interface DriveControl {
  capacity: number;
  /** Slows uploads and downloads down. */
  bytesPerSecond?: number;
  /** Each fails one request to the files or the space. */
  nextStatuses: number[];
  /** Each fails one range of an upload. "lost-reply" stores the range and then drops the connection. */
  nextRangeFaults: (RangeFault | undefined)[];
  /** Each fails one download. "cut" and "stall" send half of the file. */
  nextContentFaults: (ContentFault | undefined)[];
  downloads: number;
  /** "Authorization" headers that reached the content origin, which must see none. */
  leakedCredentials: string[];
  auth: { tokenSeconds: number };
}

export function initialDriveControl(): DriveControl {
  return {
    capacity: 5 * 1024 ** 3,
    nextStatuses: [],
    nextRangeFaults: [],
    nextContentFaults: [],
    downloads: 0,
    leakedCredentials: [],
    auth: { tokenSeconds: 3600 },
  };
}
