/** The signed-in user, as passed to every area that holds user data. */
export interface UserScope {
  uid: string;
  /** The name of the user's folder under "users". */
  key: string;
  root: string;
  /** Aborted when the user signs out or is switched, before the next user enters. */
  signal: AbortSignal;
}

/** An area that holds user data. */
export interface UserArea {
  enter?(user: UserScope): Promise<void>;
  leave(): Promise<void>;
}
