export type GalleryFault = 'not-found' | 'invalid-json-once' | 'down' | 'no-change';

export type PackFault =
  | 'redirects'
  | 'to-http'
  | 'cut'
  | 'missing'
  /** The content differs from what was signed. */
  | 'changed'
  /** Has entries that point out of the folder. */
  | 'escape'
  | 'bomb'
  | 'ignored-entries';

export interface GalleryControl {
  /** The connectors that are offered without a package. */
  builtInConnectors?: { id: string; name: string }[];
  /** The connectors whose packages the app takes from the disk. */
  localConnectors?: { id: string; title: string }[];
  /** The icons' addresses, by connector id. */
  connectorIcons?: Record<string, string>;
  fault?: GalleryFault;
  /** The number of generated skills that the market lists after the real ones. */
  extraSkills: number;
  /** The published version of a pack, by skill slug or expert id. Defaults to 1. */
  versions: Record<string, number>;
  packFaults: Record<string, PackFault>;
}
