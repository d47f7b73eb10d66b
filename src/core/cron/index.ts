export {
  type ApprovedTask,
  type CronJobMeta,
  type CronJobMetaStore,
  NEW_JOB_META,
  amendJobMeta,
  openCronJobMeta,
} from './job-meta.ts';
export {
  type CronJobPatch,
  type GatewayCronJobRow,
  claimDesktopCronJob,
  cronJobListFingerprint,
  gatewayCronJobRows,
  gatewayRowCorrections,
  isUserCronJob,
  mapGatewayCronJob,
  reconcileCronMetaFromGateway,
  resolveCronTaskPrompt,
  resolveDesktopCronExpr,
  secondsToMs,
  toCronJobCreateParams,
  toCronJobPatch,
} from './job-rows.ts';
export { namesSchedule, toGatewayFiveFieldCron } from './schedules.ts';
export { CronRunEnrichmentStore, type CronRunTranscript, CronSessionTranscriptStore, pointsOf } from './run-records.ts';
export { type CronSessionBindingStore, openCronSessionBindings } from './session-bindings.ts';
export { CRON_QUERY_HEADER, extractCronQueries } from './protocol/queries.ts';
export { type QueriedTasks, buildCronQueryCommand, cronQueryResponder } from './protocol/responder.ts';
export type { CronQueryRequest } from './protocol/queries.ts';
export {
  flattenQueryTimeListAns,
  mapCloudCronJob,
  mapCloudCronRun,
  mapRunStatus,
  toCloudJobDefinition,
  toCloudPatch,
} from './protocol/cloud-records.ts';
export { buildCronFollowupContext, cronFollowupTaskBrief } from './followup-context.ts';
export { mergeCronTranscriptIntoHistory } from './history-merge.ts';
export type { CronJobRpc } from './job-rpc.ts';
export { CronJobFileStore } from './desktop/job-file.ts';
export { CronRunFileStore } from './desktop/run-file.ts';
export { DueJobs } from './due-jobs.ts';
