import { isDeepStrictEqual } from 'node:util';
import { type SandboxFilesystem, type SandboxNetwork, readDomains } from '#shared/agent/sandbox';
import { TRUE } from './sandbox-section.ts';

type Rules = { filesystem: SandboxFilesystem; network: SandboxNetwork };

export function renderRuntimePolicyYaml({ filesystem, network }: Rules): string {
  const { allowRead, allowWrite, denyRead, denyWrite } = filesystem;
  const { disableAll, egress } = network;
  const lines = [
    'windows:',
    '  filesystem:',
    ...renderList('allow_read', allowRead, 4),
    ...renderList('allow_write', allowWrite, 4),
    ...renderList('deny_read', denyRead, 4),
    ...renderList('deny_write', denyWrite, 4),
    '  network:',
    `    disable_all: ${disableAll}`,
    '    egress:',
    ...renderList('allowed_domains', egress.allowedDomains, 6),
    ...renderList('blocked_domains', egress.blockedDomains, 6),
  ];
  return `${lines.join('\n')}\n`;
}

/** Earlier versions stored whole addresses and lists of domains as one domain, which the agent never matches. */
export function repairDomains(policy: string): string {
  const { filesystem, network } = parseRuntimePolicyYaml(policy);
  const repair = (domains: string[]) => domains.flatMap((domain) => readDomains(domain) ?? domain);
  const { allowedDomains, blockedDomains } = network.egress;
  const egress = { allowedDomains: repair(allowedDomains), blockedDomains: repair(blockedDomains) };
  if (isDeepStrictEqual(egress, network.egress)) return policy;
  return renderRuntimePolicyYaml({ filesystem, network: { ...network, egress } });
}

/** Missing or unrecognized entries are parsed as empty. */
export function parseRuntimePolicyYaml(policy: string): Rules {
  const text = policy.replaceAll('\r\n', '\n');
  const filesystem = extractIndentedSection(text, 'filesystem', 2);
  const network = extractIndentedSection(text, 'network', 2);
  const egress = extractIndentedSection(network, 'egress', 4);
  return {
    filesystem: {
      allowRead: parseYamlStringList(filesystem, 'allow_read', 4),
      allowWrite: parseYamlStringList(filesystem, 'allow_write', 4),
      denyRead: parseYamlStringList(filesystem, 'deny_read', 4),
      denyWrite: parseYamlStringList(filesystem, 'deny_write', 4),
    },
    network: {
      disableAll: new RegExp(`^ {4}disable_all:[ \\t]*${TRUE}`, 'm').test(network),
      egress: {
        allowedDomains: parseYamlStringList(egress, 'allowed_domains', 6),
        blockedDomains: parseYamlStringList(egress, 'blocked_domains', 6),
      },
    },
  };
}

function renderList(key: string, items: string[], indentation: number): string[] {
  const indent = ' '.repeat(indentation);
  if (items.length === 0) return [`${indent}${key}: []`];
  return [`${indent}${key}:`, ...items.map((item) => `${indent}  - ${quote(item)}`)];
}

/** Uses the quote character that the text doesn't contain, so that no escaping is needed. */
function quote(text: string): string {
  if (/[\\\u0000-\u001f\u007f\u0085\u2028\u2029]/.test(text)) throw new Error(`含非法字符: ${text}`);
  if (!text.includes('"')) return `"${text}"`;
  if (text.includes("'")) throw new Error(`不能同时含单引号和双引号: ${text}`);
  return `'${text}'`;
}

function extractIndentedSection(text: string, key: string, indentation: number): string {
  const indent = `^ {${indentation}}`;
  const header = new RegExp(`${indent}${key}:[ \\t]*$`, 'm').exec(text);
  if (!header) return '';
  const body = text.slice(header.index + header[0].length);
  const next = new RegExp(`${indent}\\S`, 'm').exec(body);
  return next ? body.slice(0, next.index) : body;
}

function parseYamlStringList(block: string, key: string, indentation: number): string[] {
  const inline = new RegExp(`^ {${indentation}}${key}:[ \\t]*\\[(.*)\\][ \\t]*$`, 'm').exec(block)?.[1];
  if (inline !== undefined) return inline.split(',').map(unquote).filter(Boolean);
  const items = extractIndentedSection(block, key, indentation).matchAll(
    new RegExp(`^ {${indentation + 2}}- (.*)$`, 'gm'),
  );
  return Array.from(items, ([, item]) => unquote(item!));
}

function unquote(text: string): string {
  return text.trim().replace(/^["']/, '').replace(/["']$/, '');
}
