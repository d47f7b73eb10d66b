/*
 * Defines the shapes that pass between the gallery and its pages, with two helpers for filling
 * them. A page's columns method gets a context, may publish packs through it, and returns columns
 * holding their items. signatureInfo turns a published pack into a JSON string, and groupColumns
 * sorts flat entries into columns.
 */
import type { ConnectorControl } from '../connectors/control.ts';
import type { GalleryControl } from './control.ts';
import type { PublishedPack } from './pack-host.ts';
import type { PackFiles } from './packs.ts';

export interface GalleryItem {
  contentId: string;
  title: string;
  subTitle?: string;
  contentExtendParam: object;
  extendInfo?: string;
}

export interface GalleryColumn {
  columnId: string;
  columnName: string;
  columnIdentifier?: string;
  columnConfigName?: string;
  subColumns?: GalleryColumn[];
  contents: GalleryItem[];
}

export interface PageContext {
  origin: string;
  control: GalleryControl;
  connectorReleases: ConnectorControl['versions'];
  /** Puts a pack on the pack host. */
  publish(id: string, filesOf: (version: number) => PackFiles): PublishedPack;
}

export interface GalleryPage {
  pageType: string;
  pageName: string;
  columns(context: PageContext): GalleryColumn[];
}

export function signatureInfo({ signed }: PublishedPack, key: string): string {
  return JSON.stringify({ [key]: signed.signature, pubKey: signed.pubKey });
}

/** Makes one column per name, in the order of first appearance. */
export function groupColumns(entries: { column: string; item: GalleryItem }[]): GalleryColumn[] {
  // A Set keeps insertion order, so entries for A, B, A give "column-1" with A's two items and
  // "column-2" with B's one. Ids follow position, so reordering the entries can change a column's
  // id.
  return [...new Set(entries.map(({ column }) => column))].map((columnName, index) => ({
    columnId: `column-${index + 1}`,
    columnName,
    contents: entries.filter(({ column }) => column === columnName).map(({ item }) => item),
  }));
}
