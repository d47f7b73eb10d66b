import type { UserArea, UserScope } from '#core/base';
import type { CloudChatClient } from './cloud/client/client.ts';

export interface CloudConnectionDeps {
  client: Pick<CloudChatClient, 'start' | 'stop'>;
  url(): string;
  onStarted(): void;
  /** Available once all features are created. */
  memorySync(): { stopMemorySync(): Promise<void>; startMemorySyncForActiveUser(): void };
}

/** Points the cloud chat client at the signed-in user and the configured address. */
export class CloudConnection implements UserArea {
  readonly #deps: CloudConnectionDeps;
  #user: UserScope | undefined;

  constructor(deps: CloudConnectionDeps) {
    this.#deps = deps;
  }

  async enter(user: UserScope): Promise<void> {
    this.#user = user;
    this.#start(user);
  }

  async leave(): Promise<void> {
    this.#user = undefined;
    this.#deps.client.stop();
  }

  /** Applies a changed address. Memory sync shares the socket, so it is restarted too. */
  async restartCloudChat(): Promise<void> {
    const user = this.#user;
    if (!user) return;
    const memorySync = this.#deps.memorySync();
    await memorySync.stopMemorySync();
    if (this.#user !== user) return;
    this.#deps.client.stop();
    this.#start(user);
    memorySync.startMemorySyncForActiveUser();
  }

  #start({ uid }: UserScope): void {
    const { client, url, onStarted } = this.#deps;
    client.start({ url: url(), uid });
    onStarted();
  }
}
