import type { Protocol } from 'devtools-protocol';
import type { EmbeddedEvent } from '#shared/desktop/embedded';

/** A group of pages that share cookies, storage and navigation rules. */
export interface EmbeddedPartition {
  name: string;
  /** Runs before the page's own scripts. It can call `sendToHost(channel, text)` to message the renderer. */
  script?(): Promise<string>;
  /** Whether the page may navigate to the URL. Disallowed web URLs open in the system browser. */
  allows(url: string): boolean;
  onEvent(event: EmbeddedEvent): void;
  /** Called for every request, which is expensive on busy pages. */
  onRequest?(request: EmbeddedRequest): void;
}

export interface EmbeddedRequest {
  method: string;
  url: string;
  postData?: string;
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
}

/** In the format of the debugging protocol. */
export type SiteCookie = Protocol.Network.CookieParam & { domain: string; path: string };
