/*
 * Saves and reads rules through `SandboxSettings` with real files in a temporary folder, which
 * stands in for the agent's configuration. The fake `agentConfig` reports whether a file's text
 * changed, and `SandboxSettings` derives from that whether to call the mocked `restart`. The tests
 * therefore look at three things: the files, the rules read back from them, and the number of
 * restarts. The functions that edit the policy text and the `sandbox` section are also called
 * directly, for texts that a save would not produce.
 */
import { mkdir, mkdtemp, readFile, readdir, rename, rm, rmdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parse } from 'yaml';
import { EMPTY_FS, EMPTY_NETWORK, type SandboxSecurityConfig, readDomains } from '#shared/agent/sandbox';
import { parseRuntimePolicyYaml, renderRuntimePolicyYaml, repairDomains } from './policy.ts';
import { patchSandboxSection, restoreSandboxChoice } from './sandbox-section.ts';
import { SandboxSettings } from './sandbox-settings.ts';

const OFF: SandboxSecurityConfig = { enabled: false, filesystem: EMPTY_FS, network: EMPTY_NETWORK };
/**
 * The values are awkward for YAML on purpose: an apostrophe, double quotes, ` # `, `: ` and a
 * leading `*` would each change the meaning of an unquoted text.
 */
const RULES: SandboxSecurityConfig = {
  enabled: true,
  filesystem: {
    allowRead: ['D:/data', "/home/o'brien", '/a "b" # c: d'],
    allowWrite: [],
    denyRead: ['/secret'],
    denyWrite: ['/'],
  },
  network: {
    disableAll: true,
    egress: { allowedDomains: ['*.example.com', 'api-*.test'], blockedDomains: ['a.test'] },
  },
};

let folder: string;
let sandbox: SandboxSettings;
const restart = vi.fn(async () => {});
const file = (name: string) => readFile(join(folder, name), 'utf8');

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'sandbox-'));
  // The mock outlives a single test, so its count would carry over without this.
  restart.mockClear();
  // A missing file reads as empty text, which is the state before the first save.
  const read = (name: string) => file(name).catch(() => '');
  // An unchanged text is not written and yields false. The restart counts and the checks for an
  // empty folder depend on both.
  const edit = async (name: string, patch: (text: string) => string) => {
    const text = await read(name);
    const patched = patch(text);
    if (patched !== text) await writeFile(join(folder, name), patched);
    return patched !== text;
  };
  const agentConfig = {
    readSandbox: async () => ({ config: await read('config.yaml'), policy: await read('windows-policy.yaml') }),
    patch: (patch: (text: string) => string) => edit('config.yaml', patch),
    writePolicy: (policy: string) => edit('windows-policy.yaml', () => policy),
  };
  sandbox = new SandboxSettings({ agent: { restart }, agentConfig });
});

afterEach(() => rm(folder, { recursive: true, force: true }));

test('writes the rules unchanged and keeps them while the sandbox is off', async () => {
  await sandbox.writeSandboxSecurityConfig(OFF);
  // The empty config has no `sandbox:` section to switch off, so its text stays as it is: no file
  // and no restart.
  expect([await readdir(folder), restart.mock.calls.length]).toEqual([[], 0]);

  await sandbox.writeSandboxSecurityConfig(RULES);
  expect(await sandbox.readSandboxSecurityConfig()).toEqual(RULES);
  const { filesystem, network } = RULES;
  // A general YAML parser reads the file here, because the project's own renderer and parser could
  // share a mistake and still agree.
  const policy = parse(await file('windows-policy.yaml')).windows;
  expect(policy.filesystem).toMatchObject({ allow_read: filesystem.allowRead, allow_write: [], deny_write: ['/'] });
  expect(policy.network.egress).toEqual({
    allowed_domains: network.egress.allowedDomains,
    blocked_domains: network.egress.blockedDomains,
  });
  expect(parse(await file('config.yaml')).sandbox).toMatchObject({ enabled: true, policy_file: 'windows-policy.yaml' });
  // The same rules produce the same two texts, so both edits report no change and the count stays
  // at 1.
  await sandbox.writeSandboxSecurityConfig(RULES);
  expect(restart).toHaveBeenCalledTimes(1);

  // Switching off skips the policy file and changes only config.yaml, so the rules can still be
  // read afterwards.
  await sandbox.writeSandboxSecurityConfig(OFF);
  expect(restart).toHaveBeenCalledTimes(2);
  expect(await sandbox.readSandboxSecurityConfig()).toEqual({ ...RULES, enabled: false });
});

test.each([
  ['data/x', '路径必须是绝对路径: data/x'],
  ['D:', '路径必须是绝对路径: D:'],
  ['/a\tb', '路径含非法控制字符: /a\tb'],
])('rejects the path %j and writes nothing', async (path, message) => {
  // A valid path comes first, to show that one bad entry rejects the whole save. All paths are
  // checked while the policy is rendered, before the first write.
  const config = { ...RULES, filesystem: { ...EMPTY_FS, denyRead: ['/ok', path] } };
  await expect(sandbox.writeSandboxSecurityConfig(config)).rejects.toThrow(message);
  expect(await readdir(folder)).toEqual([]);
});

test('after a save that failed half-way, the next one still restarts the agent', async () => {
  await sandbox.writeSandboxSecurityConfig(RULES);
  const config = join(folder, 'config.yaml');
  await rename(config, `${config}.old`);
  // A folder in the place of config.yaml makes its write fail, at a point where the new policy has
  // already been written.
  await mkdir(config);
  const changed = { ...RULES, filesystem: EMPTY_FS };
  await expect(sandbox.writeSandboxSecurityConfig(changed)).rejects.toThrow('config.yaml');
  await rmdir(config);
  await rename(`${config}.old`, config);
  // The policy already has the new text and config.yaml is back with the sandbox enabled, so
  // neither edit reports a change. The second restart can come only from the flag kept after the
  // failure.
  await sandbox.writeSandboxSecurityConfig(changed);
  expect(restart).toHaveBeenCalledTimes(2);
});

test('what is no domain is refused, and so cannot inject a rule', async () => {
  // Written as it is, the line break and indentation would start a new `filesystem` key in the
  // policy.
  const egress = { allowedDomains: ['a.test\n  filesystem: {}'], blockedDomains: [] };
  const config = { ...RULES, network: { disableAll: false, egress } };
  await expect(sandbox.writeSandboxSecurityConfig(config)).rejects.toThrow('不是域名');
  expect(await readdir(folder)).toEqual([]);
});

test('the name of a computer that the page has read from an address can be saved', async () => {
  const egress = { allowedDomains: readDomains('http://oa/')!, blockedDomains: [] };
  await sandbox.writeSandboxSecurityConfig({ ...RULES, network: { disableAll: false, egress } });
  expect((await sandbox.readSandboxSecurityConfig()).network.egress).toEqual(egress);
});

test('domains that an earlier version stored as they were pasted are put right', () => {
  // Three entries become four: the address loses its scheme and path, the full-width comma
  // separates two domains, and the word that can't be read as a domain is kept.
  const egress = { allowedDomains: [], blockedDomains: ['https://www.a.test/x', 'b.test，c.test', '无'] };
  const policy = renderRuntimePolicyYaml({ ...RULES, network: { disableAll: false, egress } });
  const repaired = parseRuntimePolicyYaml(repairDomains(policy));
  expect(repaired.network.egress.blockedDomains).toEqual(['www.a.test', 'b.test', 'c.test', '无']);
  expect(repaired.filesystem).toEqual(RULES.filesystem);
  // A policy with nothing to repair comes back character for character, including its comment.
  expect(repairDomains('windows: {} # own\n')).toBe('windows: {} # own\n');
});

test('normalizes paths', async () => {
  // Trimming and turning the backslashes make the first path equal to the second, so one of them
  // is dropped. The empty entry is skipped, and the network path keeps its two leading slashes.
  const filesystem = { ...EMPTY_FS, allowRead: [' D:\\data ', 'D:/data', '', '\\\\server\\share'] };
  await sandbox.writeSandboxSecurityConfig({ ...RULES, filesystem });
  expect((await sandbox.readSandboxSecurityConfig()).filesystem.allowRead).toEqual(['D:/data', '//server/share']);
});

test('the sandbox stays as the user has chosen, also if the file with their choice is lost', async () => {
  // This section is enabled but has no `user_set`, so it doesn't count as the user's choice.
  // Without a known choice it is switched off, and its `url` survives.
  const foreign = 'a: 1\nsandbox:\n  enabled: true\n  url: http://127.0.0.1:9\n  more: 1\nb: 2\n';
  expect(parse(restoreSandboxChoice(foreign, undefined))).toMatchObject({
    a: 1,
    b: 2,
    sandbox: { enabled: false, url: 'http://127.0.0.1:9' },
  });
  expect(restoreSandboxChoice('a: 1\n', undefined)).toBe('a: 1\n');
  await writeFile(join(folder, 'config.yaml'), foreign);
  await sandbox.writeSandboxSecurityConfig(RULES);
  const chosen = await file('config.yaml');
  expect(parse(chosen).sandbox.url).toBe('http://127.0.0.1:9');
  expect(restoreSandboxChoice(chosen, true)).toBe(chosen);
  // The file's own record wins: it says off with `user_set`, so the `true` passed in next to it
  // changes nothing.
  const off = patchSandboxSection(chosen, false, true);
  expect(restoreSandboxChoice(off, true)).toBe(off);
  // Three ways to lose the choice: an empty file, no section, and a section without `user_set`. In
  // each the second argument decides.
  for (const lost of ['', 'a: 1\n', foreign.replace('true', 'false')]) {
    const text = restoreSandboxChoice(lost, true);
    expect(parse(text).sandbox).toMatchObject({ enabled: true, user_set: true });
  }
  // YAML has other spellings of true, and a comment may follow the value.
  for (const word of ['True', 'yes # on']) {
    await writeFile(join(folder, 'config.yaml'), chosen.replace('true', word));
    expect((await sandbox.readSandboxSecurityConfig()).enabled).toBe(true);
  }
});

test('parses a hand-written policy', () => {
  // Combines CRLF line ends, both kinds of quotes, a trailing comma and a comment inside a list.
  // Keys that are absent become empty lists or defaults.
  const text = `windows:\r\n  filesystem:\r\n    allow_read: ['/a', "/b", ]\r\n    deny_read:\r\n      - /c\r\n      # no\r\n  network:\r\n    disable_all: true\r\n`;
  expect(parseRuntimePolicyYaml(text)).toEqual({
    filesystem: { ...EMPTY_FS, allowRead: ['/a', '/b'], denyRead: ['/c'] },
    network: { ...EMPTY_NETWORK, disableAll: true },
  });
});

test('a nested `enabled` key is not the sandbox switch', () => {
  // If the inner `enabled: true` were taken for the switch, the sandbox would seem to be on
  // without a choice, and the text would be rewritten.
  const text = 'sandbox:\n  enabled: false\n  audit:\n    enabled: true\n';
  expect(restoreSandboxChoice(text, undefined)).toBe(text);
});
