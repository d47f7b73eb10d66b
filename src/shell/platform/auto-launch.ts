/** A program that the system starts when the user signs in. */
export interface AutoLaunchEntry {
  /** The key under which the system stores the entry. */
  id: string;
  /** The name shown in the system's settings. */
  name: string;
  /** A program and its arguments. */
  launch: string[];
}

export interface AutoLaunch {
  isEnabled(entry: AutoLaunchEntry): Promise<boolean>;
  setEnabled(entry: AutoLaunchEntry, enabled: boolean): Promise<void>;
}
