/*
 * Builds the text that tells the agent how to call the connectors picked for a turn. Blank and
 * retired picks are dropped first; the rest yield one header, one block each in the order of
 * picking, and a footer, separated by blank lines. Whether a pick counts as signed is judged by
 * the prefix of its command alone, and that decides both the header and the block.
 */
import { getConnectorDef } from './catalog.ts';
import type { PickedConnector } from './connectors.ts';
import { CONNECTOR_COMMAND_PREFIX } from './ids.ts';

const SIGNED_HEADER =
  '【连接器调用说明】先读取对应 connector-<id>-*/SKILL.md，使用下列命令。宿主动态解析连接器入口。凭据只在连接器页管理，禁止读取或输出凭据；写操作遵循用户授权。';
const HEADER =
  '【连接器调用说明】用户为本轮选择了下列连接器，它们的命令已在 PATH 中，可直接调用。使用前先读取对应技能的 SKILL.md。凭据只在连接器页管理，禁止读取或输出凭据；写操作遵循用户授权。';
const FOOTER =
  '命令失败时如实转述错误，不要编造结果；提示未连接或需要授权时，除非上文另有说明，请用户到连接器页重新连接。';

const TELVO_BRIEF = [
  '■ Telvo CLI（CLI 命令：telvocli，技能 telvo-cli）',
  '- 命令是 Node 包，入口已在 PATH 中，直接调用 telvocli。',
  '- 无需登录，不要让用户到连接器页绑定；命令输出授权提示时原样转告用户。',
  '- 构建、运行和设备操作需要本机装有 Telvo Studio；缺失时转述环境错误，并请用户到 Telvo Studio 官方下载中心安装。',
  '- 形式为 telvocli <子命令>：create（创建工程）、build（构建）、run（运行）、check（检查代码）、device（管理设备）、emulator（模拟器）、log（查看日志）、ui（界面操作）、docs（文档）、signature（签名）、auth（账号授权）。',
  '- 先读取技能目录中的 telvo-cli/SKILL.md，其中标有 [Outside sandbox] 的命令在沙箱外执行。',
  '- Selvane 文档问题先用 telvocli docs search <关键词> 检索，再用 telvocli docs read <路径> 阅读。',
].join('\n');

// The built-in connectors' folder is the one that holds the file named by this variable.
const AGENTLY_BRIEF = [
  '■ QQ Agent Mail（CLI 命令：agently-cli，技能 agently-mail）',
  '- 程序是连接器目录下的 agently\\agently-cli.exe，所在目录已在 PATH 中，直接调用 agently-cli。仅当找不到命令时使用完整路径：Windows 为 "%REZUVEVOVIZ_CONNECTOR_CLI_CONFIG%\\..\\agently\\agently-cli.exe"，bash 为 "$(dirname "$REZUVEVOVIZ_CONNECTOR_CLI_CONFIG")/agently/agently-cli.exe"。',
  '- 命令：+me（当前邮箱）；message +list、+read --id、+search --q、+send --to --subject --body、+reply --id --body、+forward、+delete；attachment +upload --file、+download --msg --att。',
  '- 先读取 agently-mail/SKILL.md，其中有完整的命令和返回约定。',
  '- 返回值是 JSON 信封，ok 为 true 才表示成功。',
  '- 邮件和附件的 id 必须来自此前的真实返回，禁止编造。',
  '- 发送或删除前向用户说明收件人和内容；删除不可恢复，必须先得到用户确认。',
].join('\n');

/**
 * Keyed by connector id, not by command.
 */
const CONNECTOR_USAGE_BRIEFS = new Map([
  ['telvo', TELVO_BRIEF],
  ['agently', AGENTLY_BRIEF],
]);

const isSigned = ({ skillName }: PickedConnector) => skillName.startsWith(CONNECTOR_COMMAND_PREFIX);

/** Tells the agent which connectors it may call in this turn, and how. Returns an empty string if there are none. */
export function buildConnectorInstruction(picked: readonly PickedConnector[] = []): string {
  // An id that the catalog doesn't know stays in, because only a definition marked as retired
  // excludes a pick.
  const connectors = picked.filter(({ id }) => id.trim() && !getConnectorDef(id)?.retired);
  if (connectors.length === 0) return '';
  // The signed header needs every pick to be signed; a single other one switches the whole text to
  // the general header. The check for an empty list has to come first, because `every` is true for
  // no elements.
  return [connectors.every(isSigned) ? SIGNED_HEADER : HEADER, ...connectors.map(briefOf), FOOTER].join('\n\n');
}

function briefOf(connector: PickedConnector): string {
  // A signed connector gets the generic line even if its id has a brief, since the brief describes
  // another command. For the id "telvo", the command "telvocli" selects the brief, while
  // "znw-telvo" gets the line that points to SKILL.md.
  const brief = isSigned(connector) ? undefined : CONNECTOR_USAGE_BRIEFS.get(connector.id);
  return brief ?? `■ ${connector.name}（CLI 命令：${connector.skillName}）：用法见对应技能 SKILL.md。`;
}
