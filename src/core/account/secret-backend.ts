/** Where sealed secrets lie: one place for each pair of service and account. */
export interface SecretBackend {
  /** Undefined only when nothing is stored there; fails when that can't be told. */
  get(service: string, account: string): Promise<string | undefined>;
  set(service: string, account: string, sealed: string): Promise<void>;
  /** The removals never fail. */
  remove(service: string, account: string): Promise<void>;
  removeService(service: string): Promise<void>;
}
