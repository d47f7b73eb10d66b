import type { Protocol } from 'devtools-protocol';
import type { EmbeddedEvent } from '#shared/desktop/embedded';

/** Pages that share cookies and storage, and what they may do. */
export interface EmbeddedPartition {
  name: string;
  /** Runs in the page before its own scripts; calls `sendToHost(channel, text)` to reach the interface. */
  script?(): Promise<string>;
  /** Whether the page may lead there; a web address that it may not opens in the system's browser. */
  allows(url: string): boolean;
  onEvent(event: EmbeddedEvent): void;
  /** Told of every request; costly for busy pages. */
  onRequest?(request: EmbeddedRequest): void;
}

export interface EmbeddedRequest {
  method: string;
  url: string;
  postData?: string;
}

/** Keeps what the sites of a partition have stored. */
export interface PartitionStore {
  read(partition: string): Promise<PartitionData | undefined>;
  write(partition: string, data: PartitionData): Promise<void>;
  clear(): Promise<void>;
}

export interface PartitionData {
  cookies: SiteCookie[];
  /** By origin, what its pages hold in their local storage. */
  origins: Record<string, Record<string, string>>;
}

/** As the browser gives and takes it. */
export type SiteCookie = Protocol.Network.CookieParam & { domain: string; path: string };
