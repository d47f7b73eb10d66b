/** A runtime that an installation carries as an archive, and what its unpacked folder holds. */
export interface RuntimeLayout<Program extends string> {
  /** Below the resources folder. */
  archive: string;
  /** How many folders the archive has around the runtime. */
  outerFolders: number;
  programs: Record<Program, string>;
  /** Without one of these files the folder is not whole. */
  required: readonly string[];
  /** Folders with programs that are called by name. */
  path: readonly string[];
}

export interface RuntimeLayouts {
  node: RuntimeLayout<'node' | 'npm' | 'npx'>;
  git: RuntimeLayout<'git' | 'bash'>;
  python: RuntimeLayout<'python' | 'python3'>;
}
