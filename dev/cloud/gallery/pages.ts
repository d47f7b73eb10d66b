/*
 * Collects the gallery's pages into one array, built once when the module loads.
 */
import { chipsPage } from './chips.ts';
import { connectorPage } from './connectors.ts';
import { expertPage, teamPage } from './experts.ts';
import type { GalleryPage } from './page.ts';
import { skillPage } from './skills.ts';

export const PAGES: GalleryPage[] = [skillPage, chipsPage, expertPage, teamPage, connectorPage];
