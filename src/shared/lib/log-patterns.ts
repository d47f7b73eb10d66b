interface LogPattern {
  id: string;
  description: string;
  pattern: RegExp;
}

/** The ways in which a logged text can attack whatever reads the log. */
export const LOG_PATTERNS: readonly LogPattern[] = [
  {
    id: 'log-crlf-injection',
    description: 'A literal carriage return or line feed embeds fake log lines',
    pattern: /[\r\n]/,
  },
  {
    id: 'log-url-encoded-crlf',
    description: 'Some log parsers decode percent-encoded carriage returns and line feeds',
    pattern: /%0[da]/i,
  },
  {
    id: 'log-unicode-newline',
    description: 'The Unicode line and paragraph separators act as newlines',
    pattern: /[\u2028\u2029]/,
  },
  {
    id: 'log-log4shell-jndi',
    description: 'A JNDI lookup triggers remote code execution in Apache Log4j',
    pattern: /\$\{jndi\s*:/i,
  },
  {
    id: 'log-log4shell-obfuscated',
    description: 'The "::-" prefix is a lookup bypass that evades firewall detection',
    pattern: /\$\{::-/,
  },
  {
    id: 'log-log4j-lookup',
    description: 'Environment, system and context lookups leak data',
    pattern: /\$\{(?:env|sys|ctx|main|map|sd|web|docker|k8s|spring)\s*:/i,
  },
  {
    id: 'log-ssti-double-brace',
    description: 'A double-brace expression is template injection',
    pattern: /\{\{.{0,80}\}\}/s,
  },
  {
    id: 'log-ssti-hash-brace',
    description: 'A hash-brace expression is template or expression-language injection',
    pattern: /#\{.{0,80}\}/s,
  },
  {
    id: 'log-ssti-dollar-brace',
    description: 'A dollar-brace expression is template or expression-language injection',
    // The lookahead gives up early on an expression that is never closed.
    pattern: /\$\{(?=[^}]*\})[^}]*(?:[.(*+]|\b(?:class|runtime|process|exec)\b)[^}]{0,80}\}/i,
  },
  {
    id: 'log-ssti-percent-tag',
    description: 'A percent-tag expression is template injection',
    pattern: /<%=.{0,80}%>/s,
  },
  {
    id: 'log-null-byte',
    description: 'A null byte truncates the entry in loggers that end a text there',
    // oxlint-disable-next-line no-control-regex
    pattern: /\u0000|%00/,
  },
  {
    id: 'log-ansi-escape',
    description: 'An escape sequence manipulates the terminal in which the log is followed',
    // oxlint-disable-next-line no-control-regex
    pattern: /\u001B\[/,
  },
];

/** Matching is not linear in the length of the text. */
const LOG_TEXT_MAX = 4000;

/** Truncates the text and escapes the first character of every match, so that no rule matches the result. */
export function neutralizeLogText(text: string): string {
  return LOG_PATTERNS.reduce(
    // A lookahead also finds matches that overlap.
    (result, { pattern }) => result.replace(new RegExp(`(?=${pattern.source})[^]`, `${pattern.flags}g`), escape),
    text.slice(0, LOG_TEXT_MAX),
  );
}

function escape(character: string): string {
  return character === '\n' ? '\\n' : `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`;
}
