export { APP_DISPLAY_NAME, APP_USER_MODEL_ID, TOAST_ACTIVATOR_CLSID } from './identity.ts';
export type { Feature } from './feature.ts';
export { Owner } from './owner.ts';
export { BUILD_FLAVOR, type BuildFlavor, debugSetting } from '#shared/lib/build-flavor';

export { auditOperation } from './bridge/audit-operation.ts';
export { resultOf } from './bridge/result-of.ts';

export type { AuditInput } from './log/audit.ts';
export { createLogger, type Log, type LogContext, type Logger } from './log/logger.ts';
export { emptyLogs } from './log/retention.ts';
export { formatError, hashAuditIdentifier, maskCredentialInJson, maskIdentifier, maskSecret } from './log/masks.ts';
export {
  formatSlowCall,
  formatSlowSyncSummary,
  measureAsync,
  measureSync,
  setSlowSyncSink,
  slowSyncSnapshot,
  type SlowSyncSnapshot,
} from './log/slow-calls.ts';
export { formatLogPipeTime, formatLogTime, logDayKey } from './log/times.ts';

export { CacheDatabase, type CacheFormat } from './database/cache-database.ts';
export type { Database } from './database/sqlite.ts';

export { readTextFile, setAside, writeFileAtomic } from './files/atomic-file.ts';
export { NEW_FOLDER_WAITS_MS, OPEN_WAITS_MS, isBusyFsError, retryBusy, retryBusySync } from './files/busy.ts';
export { type DecodedText, decodeText } from './files/decode-text.ts';
export { digestOf, sha256OfFile } from './files/digest.ts';
export { directorySize } from './files/directory-size.ts';
export {
  DRIVE_NOT_ANSWERING,
  checkOnDrive,
  isDriveAnswering,
  isWaitingForDrive,
  requireDrive,
} from './files/drive-checks.ts';
export { findOnDisk } from './files/find-on-disk.ts';
export { decodeMessages } from './files/messages-file.ts';
export { realPath } from './files/real-path.ts';
export { TEXTS_FORMAT, editRecords, recordsFormat } from './files/records-format.ts';
export { discardPath, removePath } from './files/remove-path.ts';
export { StateFile } from './files/state-file.ts';
export { watchFile } from './files/watch-file.ts';
export { extractArchive, readZip } from './files/zip-reader.ts';

export { readJsonBody } from './local-http/json-body.ts';
export { isBearer, listen, portOf, sendJson, signalOf } from './local-http/serving.ts';
export { type ToolCall, ToolError, ToolServer, type ToolListeners } from './local-http/tool-server.ts';

export { applyAccessZoneToUrl } from './network/access-zones.ts';
export { isConnectError } from './network/connect-error.ts';
export { downloadFile, isHttpsUrl, stripUrlQuery } from './network/download.ts';
export {
  HttpStatusError,
  decodedBody,
  httpRequest,
  isUnsent,
  openRequest,
  sendHandshake,
  type HttpResponse,
  type RequestOptions,
} from './network/http.ts';
export { Patience } from './network/patience.ts';
export { directRoutes, type NetworkRoutes } from './network/routes.ts';
export { mergeSystemCAIntoDefaultTrust, tlsOptions, trustVariables } from './network/trust.ts';
export { readServiceAddresses } from './read-service-addresses.ts';
export type { ServiceAddresses, ZoneAddresses } from './service-addresses.ts';

export { auditShellCrash } from './process/crash-audit.ts';
export { reapOwnedChildren } from './process/reap.ts';
export { spawnRuntime, waitForExit, writeSecretsFrame, type RuntimeCommand } from './process/runtime-child.ts';
export { buildRuntimeEnv, withoutCoreSecrets } from './process/runtime-env.ts';

export { migrateBrandedDataDirectories } from './data-dir/branded-rename.ts';
export { MultiUserMigration } from './data-dir/multi-user-migration.ts';
export { DATA_DIR_NAME, createPrivateDir, resolveDataDir } from './data-dir/resolve.ts';
export { writeUserIdentity } from './data-dir/user-identity.ts';
export { uidToKey, userDataRoot } from './data-dir/user-root.ts';
export { getDeviceInfo, setActiveDeviceName, setActiveDeviceUid, type DeviceInfo } from './device-info.ts';
export { watchResume } from './resume-watch.ts';
export type { UserArea, UserScope } from './user-scope.ts';
