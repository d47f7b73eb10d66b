import type { Protocol } from 'devtools-protocol';
import type { EmbeddedEvent } from '#shared/desktop/embedded';
import type { SiteDatabase } from './databases.ts';

/** A group of pages that share cookies, storage and navigation rules. */
export interface EmbeddedPartition {
  name: string;
  /** Runs before the page's own scripts. It can call `sendToHost(channel, text)` to message the renderer. */
  script?(): Promise<string>;
  /** Whether the page may navigate to the URL. Disallowed web URLs open in the system browser. */
  allows(url: string): boolean;
  /** Present if the user browses freely in the partition. Otherwise new windows are refused and no script can be run. */
  browsing?: {
    resolveWindowOpen(url: string, openerUrl: string): WindowOpenDecision;
    domReadyScript: string;
  };
  onEvent?(event: EmbeddedEvent): void;
  /** Called for every request, which is expensive on busy pages. */
  onRequest?(request: EmbeddedRequest): void;
}

/** "navigate" loads the URL in the page itself; "follow-popup" decides when the hidden window first navigates. */
export type WindowOpenDecision = { kind: 'navigate'; url: string } | { kind: 'follow-popup' | 'deny' };

export interface EmbeddedRequest {
  method: string;
  url: string;
  postData?: string;
}

/** Tells what pages may request for the agent. */
export interface AgentRequests {
  /** Whether the agent, and not the user, is opening a tab with this address. */
  isOpening(url: string): boolean;
  isAllowed(url: string): Promise<boolean>;
  /** Whether there is any address that it may not request. */
  areLimited(): Promise<boolean>;
}

/** Persists the site data of partitions. */
export interface PartitionStore {
  read(partition: string): Promise<PartitionData | undefined>;
  write(partition: string, data: PartitionData): Promise<void>;
  clear(): Promise<void>;
}

export interface PartitionData {
  cookies: SiteCookie[];
  /** `localStorage` contents by origin. */
  origins: Record<string, Record<string, string>>;
  /** IndexedDB databases by origin. */
  databases?: Record<string, SiteDatabase[]>;
}

/** In the format of the debugging protocol. */
export type SiteCookie = Protocol.Network.CookieParam & { domain: string; path: string };
