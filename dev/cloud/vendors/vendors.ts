import { type Face, ToolFiles } from '../../vendor-tools/tool-files.ts';
import type { PackFiles } from '../gallery/packs.ts';

/** What the vendors of the built-in connectors have published, and the state of their tools. */
export class Vendors {
  readonly root: string;
  readonly files = new Map<string, Buffer>();
  readonly packages = new Map<string, { version: string; files: PackFiles }>();

  constructor(root: string) {
    this.root = root;
  }

  tool(face: Face): ToolFiles {
    return new ToolFiles(this.root, face);
  }
}
