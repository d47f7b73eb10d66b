/*
 * Lets the page browse this computer by path, without naming a workspace.
 */
import type { LocalListing, LocalPageOptions } from '../files/files.ts';
import type { Result } from './app.ts';
import { operation } from './define.ts';

/**
 * `trash` resolves to nothing, so only a rejection can tell the page that it failed.
 */
export const localFs = {
  listDrives: operation<() => Promise<LocalListing>>(),
  listDirectory: operation<(path: string, page?: LocalPageOptions) => Promise<LocalListing>>(),
  /** Moves a file to the system's trash. */
  trash: operation<(path: string) => Promise<void>>(),
  rename: operation<(path: string, newName: string) => Promise<Result<{ path: string }>>>(),
};
