/** The layout of a bundled runtime archive. */
export interface RuntimeLayout<Program extends string> {
  /** Relative to the resources folder. */
  archive: string;
  /** Number of leading folders to strip when extracting. */
  outerFolders: number;
  programs: Record<Program, string>;
  /** Files that must exist for the extraction to count as complete. */
  required: readonly string[];
  /** Folders to add to PATH. */
  path: readonly string[];
}

export interface RuntimeLayouts {
  node: RuntimeLayout<'node' | 'npm' | 'npx'>;
  git: RuntimeLayout<'git' | 'bash'>;
  python: RuntimeLayout<'python' | 'python3'>;
}
