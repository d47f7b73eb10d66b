/** A program that the system starts when the user signs in. */
export interface AutoLaunchEntry {
  /** Under which the system keeps it. */
  id: string;
  /** As the system's settings show it. */
  name: string;
  /** A program and its arguments. */
  launch: string[];
}

export interface AutoLaunch {
  isEnabled(entry: AutoLaunchEntry): Promise<boolean>;
  setEnabled(entry: AutoLaunchEntry, enabled: boolean): Promise<void>;
}
