/*
 * Rebuilds the message list for the model from the stored records, in their order. Records of
 * other kinds are left out.
 */
import type { AgentRecord } from './agent-record.ts';
import type { ModelMessage } from './model.ts';

/** Converts conversation records to chat-completions messages. */
export function modelMessages(rules: string, projectDir: string, records: readonly AgentRecord[]): ModelMessage[] {
  // This first message also guarantees that `last` exists below.
  const messages: ModelMessage[] = [{ role: 'system', content: `${rules}\n\nProject folder: ${projectDir}` }];
  for (const record of records) {
    const last = messages.at(-1)!;
    if (record.event_type === 'chat.user') {
      messages.push({ role: 'user', content: record.content ?? '' });
    } else if (record.event_type === 'chat.delta') {
      messages.push({ role: 'assistant', content: record.content ?? '' });
    } else if (record.tool_call) {
      const { name, tool_call_id: id, arguments: args } = record.tool_call;
      // Arguments that aren't valid JSON would make the model service reject every later request.
      const given = args instanceof Object ? args : {};
      const call = { id, type: 'function' as const, function: { name, arguments: JSON.stringify(given) } };
      // A call joins the text before it, so "Let me look" and its call form one assistant message.
      // If that message already has a call, the new one gets a message of its own with empty text.
      if (last.role === 'assistant' && !last.tool_calls) last.tool_calls = [call];
      else messages.push({ role: 'assistant', content: '', tool_calls: [call] });
    } else if (record.event_type === 'chat.tool_result') {
      messages.push({ role: 'tool', tool_call_id: record.tool_call_id!, content: record.result ?? '' });
    }
  }
  return messages;
}
