import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

export interface SandboxArtifact {
  name: string;
  path: string;
}

/** Folder names used by cloud sandbox runs. */
const SANDBOX_DIR_PATTERN = /^(?:pelvodevu|openzarn)-sandbox-[\w-]+$/i;
const DELIVERABLE = /\.(?:docx?|xlsx?|pptx?|pdf|csv|md|txt|html?|png|jpe?g|gif|webp|svg|mp[34]|wav|mov|zip)$/i;
const MAX_DEPTH = 4;
const MAX_ENTRIES = 200;

/** Lists the deliverables that cloud sandbox runs left under the given folders. */
export async function listCloudSandboxArtifacts(parents: string[]): Promise<SandboxArtifact[]> {
  const artifacts: SandboxArtifact[] = [];
  const visited = new Set<string>();

  const walk = async (folder: string, depth: number): Promise<void> => {
    if (depth > MAX_DEPTH) return;
    for (const entry of await entriesOf(folder)) {
      if (artifacts.length >= MAX_ENTRIES) return;
      const path = join(folder, entry.name);
      if (entry.isDirectory()) await walk(path, depth + 1);
      else if (entry.isFile() && DELIVERABLE.test(entry.name)) artifacts.push({ name: entry.name, path });
    }
  };

  for (const parent of parents) {
    for (const entry of await entriesOf(parent)) {
      const path = join(parent, entry.name);
      if (!entry.isDirectory() || !SANDBOX_DIR_PATTERN.test(entry.name) || visited.has(path)) continue;
      visited.add(path);
      await walk(path, 1);
    }
  }
  return artifacts;
}

async function entriesOf(folder: string): Promise<Dirent[]> {
  return readdir(folder, { withFileTypes: true }).catch(() => []);
}
