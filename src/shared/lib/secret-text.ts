/** Keys whose values are secret in any request or response. */
const SECRET_TEXT_KEYS =
  '(?:access|refresh|id)_?token|token|code|code_verifier|client_secret|businessCredential|credential|authorization';

const JSON_PAIR = new RegExp(`("(?:${SECRET_TEXT_KEYS})"\\s*:\\s*")([^"]+)`, 'gi');
const FORM_PAIR = new RegExp(`((?:^|[&\\s?])(?:${SECRET_TEXT_KEYS})=)([^&\\s]+)`, 'gi');

/** Masks secret values in JSON, form data or a query string, for logging. */
export function maskSecretsInText(text: string): string {
  const mask = (_pair: string, key: string, value: string) => `${key}***_${value.length}`;
  return text.replace(JSON_PAIR, mask).replace(FORM_PAIR, mask);
}

/** Removes the query and fragment of every URL in a text. A signed link in a log would give access to the file. */
export function stripUrlSecrets(text: string): string {
  return text.replace(/\b(?:https?|wss?):\/\/[^\s"<>]+/gi, (url) => url.split(/[?#]/, 1)[0]!);
}
