/** Where the core serves the analytics script, since the page may load scripts only from its own origin. */
export const ANALYTICS_SCRIPT_PATH = '/analytics/orvash.js';

export interface TrackingConfig {
  enabled: boolean;
  machineId: string;
  /** The application's id at the analytics service. */
  idsite: string;
  serverUrl: string;
}
