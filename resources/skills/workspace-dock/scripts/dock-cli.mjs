// A command-line client of the dock's tool server.
import { call, findConversation, main, parse, readOptions } from '../../tool-client.mjs';

const USAGE =
  '用法：dock-cli state | help | <surface> <command> [--tab 页签] [--conversation 任务] [--args-file 文件] [--参数 值]…';

await main(async (argv) => {
  const { words, options } = parse(argv, 2);
  const { tabId, conversation, args } = await readOptions(options);
  const [surface, command] = words;
  const isListing = words.length === 1 && ['help', 'state'].includes(surface);
  if (!isListing && words.length !== 2) throw new Error(USAGE);
  if (['tab', 'editor'].includes(surface) && !tabId) throw new Error('缺少 --tab。用 dock-cli state 查看页签');

  const found = await findConversation('dock-cli', tabId, conversation);
  if (!found.ok) return found;
  const [path, body] = isListing ? [surface, {}] : ['execute', { surface, command, tabId, args }];
  return call('ZARN_DOCK_API_BASE', `/dock/${path}`, body, found.conversationId);
});
