/** Keys whose values are secrets wherever they appear in a request or an answer. */
const SECRET_TEXT_KEYS =
  '(?:access|refresh|id)_?token|token|code|code_verifier|client_secret|businessCredential|credential|authorization';

const JSON_PAIR = new RegExp(`("(?:${SECRET_TEXT_KEYS})"\\s*:\\s*")([^"]+)`, 'gi');
const FORM_PAIR = new RegExp(`((?:^|[&\\s?])(?:${SECRET_TEXT_KEYS})=)([^&\\s]+)`, 'gi');

/** A body or address for the log: JSON, form or query text without the values of its secrets. */
export function maskSecretsInText(text: string): string {
  const mask = (_pair: string, key: string, value: string) => `${key}***_${value.length}`;
  return text.replace(JSON_PAIR, mask).replace(FORM_PAIR, mask);
}
