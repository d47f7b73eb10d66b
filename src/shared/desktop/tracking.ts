/** Where the core serves the analytics script, since the page may load scripts only from its own origin. */
export const ANALYTICS_SCRIPT_PATH = '/analytics/orvash.js';

/**
 * Where the script sends its own reports. The page server discards them, because the core sends a copy of each one.
 */
export const ANALYTICS_REPORT_PATH = '/analytics/report';

export interface TrackingConfig {
  enabled: boolean;
  machineId: string;
  /** The application's id at the analytics service. */
  idsite: string;
  /** The script's report address, relative to the page. */
  serverUrl: string;
}
