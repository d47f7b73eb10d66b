/** Storage for encrypted secrets, keyed by service and account. */
export interface SecretBackend {
  /** Returns undefined only if nothing is stored. Throws if the storage can't be read. */
  get(service: string, account: string): Promise<string | undefined>;
  set(service: string, account: string, sealed: string): Promise<void>;
  /** `remove` and `removeService` never throw. */
  remove(service: string, account: string): Promise<void>;
  removeService(service: string): Promise<void>;
}
