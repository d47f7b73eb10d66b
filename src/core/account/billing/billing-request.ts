/*
 * Sends one JSON request to a billing service and returns the fields of its reply. Any failure is
 * thrown as an error that starts with the service's name, except those that httpRequest itself
 * raises.
 */
import type { Agent } from 'node:http';
import { HttpStatusError, httpRequest } from '#core/base';
import { type Fields, fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

/**
 * Keeps the status for callers that decide by it, and at most 200 characters of the body in the
 * message.
 */
export class BillingHttpError extends HttpStatusError {
  constructor(service: string, status: number, text: string) {
    super(`${service}错误（HTTP ${status}）: ${text.slice(0, 200)}`, status);
    this.name = 'BillingHttpError';
  }
}

export interface BillingRequest {
  url: string;
  headers: Record<string, string>;
  /** JSON text. */
  payload: string;
  agent?: Agent;
  timeoutMs: number;
  /** Service name used in error messages. */
  service: string;
}

/** POSTs JSON and returns the parsed response. An empty body is returned as an empty object. */
export async function postBilling(request: BillingRequest): Promise<Fields> {
  const { url, payload, agent, timeoutMs, service } = request;
  // The request's own headers come last, so they can replace the content type.
  const headers = { 'Content-Type': 'application/json', ...request.headers };
  const { status, text } = await httpRequest(url, {
    method: 'POST',
    headers,
    body: payload,
    agent,
    timeoutMs,
    timeoutText: `${service}请求超时`,
  });
  if (status < 200 || status > 299) throw new BillingHttpError(service, status, text);
  if (!text.trim()) return {};
  const reply = parseJson(text);
  // Only text that fails to parse ends here. Valid JSON that is no object, such as null, goes on
  // to fieldsOf.
  if (reply === undefined) throw new Error(`${service}返回了非法 JSON`);
  return fieldsOf(reply);
}
