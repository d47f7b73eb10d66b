import { type Fields, fieldsOf, itemsOf } from '#shared/lib/fields';

function alternatePart(part: Fields): Fields {
  const data = fieldsOf(part.data);
  const { clientVariables, ...variables } = fieldsOf(data.variables);
  const { workspace, ...choices } = fieldsOf(clientVariables);
  if (clientVariables)
    return {
      ...part,
      data: { variables: { ...variables, clientVariables: { ...choices, workspace: { path: workspace } } } },
    };
  // An answer to a card, which may also come as a command of the other namespace.
  const commands = itemsOf(data.events).map(({ header, payload }) => ({
    header: { ...fieldsOf(header), namespace: 'UserInteraction' },
    payload,
  }));
  return data.events ? { ...part, data: { commands } } : part;
}

/** Returns a prompt, an answer or a stop request for a computer with its ids in the other places. */
export function alternateRequest(frame: Fields): Fields {
  const { id, method, syncInteractionId: sync_interaction_id } = frame;
  const { id: taskId, sessionId, message } = fieldsOf(frame.params);
  if (method === 'tasks/cancel') return { jsonrpc: '2.0', method, taskId, sessionId };
  const parts = itemsOf(fieldsOf(message).parts).map(alternatePart);
  return { jsonrpc: '2.0', id, method, sync_interaction_id, params: { sessionId, message: { role: 'user', parts } } };
}
