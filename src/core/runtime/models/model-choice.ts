import { isFields } from '#shared/lib/fields';

export interface ModelChoice {
  body: Buffer;
  /** The same request with the default model. Set only if the request names a different model. */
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

/** Resolves a request's model. A missing or "auto" model becomes the default, if one is set. */
export function chooseModel(body: Buffer, defaultModel: string): ModelChoice {
  const request = parseRequest(body);
  if (!request || !defaultModel) return { body };
  const withDefault = Buffer.from(JSON.stringify({ ...request, model: defaultModel }));
  if (!request.model || request.model === 'auto') return { body: withDefault };
  return request.model === defaultModel ? { body } : { body, fallback: withDefault };
}
