import { type Fields, fieldsOf, isFields, itemsOf, textOf } from '#shared/lib/fields';

export const CRON_QUERY_HEADER = { namespace: 'AgentEvent', name: 'CronQuery' } as const;

export interface CronQueryRequest {
  action: string;
  jobId?: string;
  params?: Fields;
}

/** Returns the phone's queries about scheduled tasks that a cloud frame carries, in order. */
export function extractCronQueries(frame: unknown): CronQueryRequest[] {
  const { method, params: request } = fieldsOf(frame);
  if (method !== 'message/stream') return [];
  return itemsOf(fieldsOf(fieldsOf(request).message).parts)
    .flatMap(({ kind, data }) => (kind === 'data' ? itemsOf(fieldsOf(data).events) : []))
    .flatMap(({ header, payload }) => {
      const { namespace, name } = fieldsOf(header);
      const { action: actionText, jobId: idText, params } = fieldsOf(payload);
      const [action, jobId] = [textOf(actionText), textOf(idText)];
      if (namespace !== CRON_QUERY_HEADER.namespace || name !== CRON_QUERY_HEADER.name || !action) return [];
      return [{ action, ...(jobId && { jobId }), ...(isFields(params) && { params }) }];
    });
}
