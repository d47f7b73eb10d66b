/** What the gallery offers: skills, experts and the home page's quick actions. */

export interface MarketSkill {
  id: string;
  /** The skill's folder name once it is installed. */
  slug: string;
  name: string;
  description: string;
  /** The name of the column that lists it. Empty in the reply to a column query that doesn't name its column. */
  category: string;
  icon?: string;
  author?: string;
  packUrl?: string;
  /** Formatted for display, such as "1.2W". */
  installCount?: string;
  supportInstall?: boolean;
  supportDelete?: boolean;
  serverInstalled?: boolean;
  introduction?: string;
  /** `desc` is a web address. */
  sources?: { name?: string; value?: string; desc?: string }[];
  examples?: MarketExample[];
  exampleImage?: string;
  signature?: string;
  signaturePubKey?: string;
}

export interface MarketExample {
  name: string;
  actionUrl?: string;
}

/** Narrows a gallery query. The gallery defines the fields. */
export type MarketFilterItem = Record<string, unknown>;

export interface GalleryColumn<Item> {
  columnId: string;
  columnName: string;
  order: number;
  /** The first items. A column query returns the rest. */
  contents: Item[];
}

export interface GalleryPage<Item> {
  pageId: string;
  pageName: string;
  /** In ascending `order`. */
  columns: GalleryColumn<Item>[];
}

export interface GallerySlice<Item> {
  contents: Item[];
  hasMore: boolean;
}

export interface MarketColumnQuery {
  pageId: string;
  columnId: string;
  start: number;
  /** At most 100. */
  limit: number;
}

export type MarketPage = GalleryPage<MarketSkill>;
export type MarketColumnPage = GallerySlice<MarketSkill>;

export interface ExpertMemberInfo {
  name: string;
  description: string;
  avatar?: string;
  type?: string;
}

export interface ExpertPageItem {
  id: string;
  contentId: string;
  title: string;
  /** The profession. */
  subTitle?: string;
  description: string;
  avatar?: string;
  tags: string[];
  quickPrompts: string[];
  expertPackUrl?: string;
  expertTeamPackUrl?: string;
  memberInfos?: ExpertMemberInfo[];
  hasSignature?: true;
  /** Empty in the reply to a column query that doesn't name its column. */
  columnName: string;
}

export type ExpertPage = GalleryPage<ExpertPageItem>;
export type ExpertColumn = GalleryColumn<ExpertPageItem>;
export type ExpertColumnPage = GallerySlice<ExpertPageItem>;

/** A quick action: a prompt and the skills that it needs. */
export interface ChipsItem {
  contentId?: string;
  chipName: string;
  content: string;
  skills: string[];
  icon?: string;
}

export interface ChipsCategory {
  columnId: string;
  name: string;
  icon?: string;
  chips: ChipsItem[];
}

export interface ChipsScene {
  scene: string;
  displayName?: string;
  supportMode: string[];
  categories: ChipsCategory[];
}

export interface ChipsPage {
  pageId: string;
  version: number;
  scenes: ChipsScene[];
}
