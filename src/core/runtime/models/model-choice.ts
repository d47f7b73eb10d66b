import { isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

export interface ModelChoice {
  body: Buffer;
  /** The same request with the default model. Set only if the request names a different model. */
  fallback?: Buffer;
}

/** Resolves a request's model. A missing or "auto" model becomes the default, if one is set. */
export function chooseModel(body: Buffer, defaultModel: string): ModelChoice {
  const request = parseJson(body.toString());
  if (!isFields(request) || !defaultModel || request.model === defaultModel) return { body };
  const withDefault = Buffer.from(JSON.stringify({ ...request, model: defaultModel }));
  return !request.model || request.model === 'auto' ? { body: withDefault } : { body, fallback: withDefault };
}
