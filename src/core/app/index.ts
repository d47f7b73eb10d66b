export type { AuditActor, AuditInput } from './log/audit.ts';
export { createLogger, type Log, type LogContext, type Logger } from './log/logger.ts';
export { formatError, hashAuditIdentifier, maskCredentialInJson, maskIdentifier, maskSecret } from './log/masks.ts';
export { formatLogPipeTime, formatLogTime } from './log/times.ts';
export { Owner } from './owner.ts';

export { readTextFile, setAside, writeFileAtomic } from './files/atomic-file.ts';
export { readJsonFile } from './files/json-file.ts';

export { httpRequest, type HttpOptions, type HttpResponse } from './network/http.ts';
export { mergeSystemCAIntoDefaultTrust, tlsOptions } from './network/trust.ts';

export { spawnRuntime, waitForExit, writeSecretsFrame, type RuntimeCommand } from './process/runtime-child.ts';
export { buildRuntimeEnv } from './process/runtime-env.ts';

export { getDeviceInfo, setActiveDeviceName, setActiveDeviceUid, type DeviceInfo } from './device-info.ts';
export type { ServiceAddresses, ZoneAddresses } from './service-addresses.ts';
export { uidToKey } from './user-key.ts';
export type { UserArea, UserScope } from './user-scope.ts';
export { BUILD_FLAVOR, type BuildFlavor } from '#shared/build-flavor';
