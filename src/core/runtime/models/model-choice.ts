import { isFields } from '#shared/lib/fields';

export interface ModelChoice {
  body: Buffer;
  /** The same request for the default model, when it asks for another one. */
  fallback?: Buffer;
}

function parseRequest(body: Buffer): { model?: unknown } | undefined {
  try {
    const value: unknown = JSON.parse(body.toString());
    return isFields(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Settles which model a request asks for; one that leaves the choice open gets the default, if there is one. */
export function chooseModel(body: Buffer, defaultModel: string): ModelChoice {
  const request = parseRequest(body);
  if (!request || !defaultModel) return { body };
  const withDefault = Buffer.from(JSON.stringify({ ...request, model: defaultModel }));
  if (!request.model || request.model === 'auto') return { body: withDefault };
  return request.model === defaultModel ? { body } : { body, fallback: withDefault };
}
