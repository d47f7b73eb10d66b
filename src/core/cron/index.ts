export { type CronJobMeta, type CronJobMetaStore, NEW_JOB_META, compactMeta, openCronJobMeta } from './job-meta.ts';
export {
  type CronJobPatch,
  type GatewayCronJobRow,
  cronJobListFingerprint,
  gatewayRowCorrections,
  isGatewayCronJobRow,
  isUserCronJob,
  mapGatewayCronJob,
  reconcileCronMetaFromGateway,
  secondsToMs,
  toCronJobCreateParams,
  toCronJobPatch,
} from './job-rows.ts';
export { CronRunEnrichmentStore, type CronRunTranscript, CronSessionTranscriptStore, pointsOf } from './run-records.ts';
export { type CronSessionBindingStore, openCronSessionBindings } from './session-bindings.ts';
export { extractCronQueries } from './protocol/queries.ts';
export { buildCronQueryCommand, cronQueryResponder } from './protocol/responder.ts';
export type { CronQueryRequest } from './protocol/queries.ts';
