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
  node: RuntimeLayout<'node' | 'npm' | 'npx' | 'npmCli'>;
  git: RuntimeLayout<'git' | 'bash'>;
  python: RuntimeLayout<'python' | 'python3'>;
  /** A Python virtual environment. `python` is relative to its folder. */
  venv: { python: string; sitePackages(folder: string): Promise<string[]> };
  /** Returns the name under which a copy of an environment holds the search path. */
  pathVariable(env: NodeJS.ProcessEnv): string;
}
