/** The signed-in user as seen by everything that holds user data. */
export interface UserScope {
  uid: string;
  /** Names the user's folder under "users". */
  key: string;
  root: string;
  /** Aborted when the user leaves, before the next one enters. */
  signal: AbortSignal;
}

/** An area that holds user data. */
export interface UserArea {
  enter(user: UserScope): Promise<void>;
  leave(): Promise<void>;
}
