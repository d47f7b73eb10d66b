/*
 * Implements a small MCP server in which each request passes the same gates in order: scripted
 * fault, token, HTTP method, session. What remains is run by execute, and the answer goes out as
 * JSON or as an event stream. Sessions, faults and the log of received methods live in the control
 * object, so tests can change them between requests.
 */
import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { type Fields, fieldsOf } from '#shared/lib/fields';
import { readJson, sendJson } from '../http.ts';
import type { McpControl } from './control.ts';
import type { McpTool } from './mcp-tools.ts';

/**
 * The first entry is the fallback for a client that asks for a version not listed here.
 */
const PROTOCOLS: unknown[] = ['2025-11-25', '2025-06-18', '2025-03-26'];

export interface McpSite {
  tools: McpTool[];
  accepts(bearerToken: string): boolean;
  /** The "WWW-Authenticate" header of a 401. */
  challenge: string;
}

/** Serves one MCP endpoint over the Streamable HTTP transport. */
export async function serveMcp(
  site: McpSite,
  control: McpControl,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { id, method, params } = await readJson(request);
  // A missing header becomes the text "undefined", which matches none of the random session ids.
  const session = String(request.headers['mcp-session-id']);
  const token = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? '';
  // A fault is consumed before the token is checked, so a request with a bad token uses one up
  // too.
  const fault = control.nextFaults.shift();
  control.received.push(request.method === 'POST' ? String(method) : String(request.method));

  // An injected 401 takes the same path as a refused token, so the client also receives the
  // challenge.
  if (fault === 401 || !site.accepts(token)) {
    response.writeHead(401, { 'WWW-Authenticate': site.challenge }).end();
  } else if (fault) {
    response.writeHead(fault).end();
  } else if (request.method !== 'POST' && request.method !== 'DELETE') {
    response.writeHead(405).end();
  } else if (method !== 'initialize' && !control.sessions.includes(session)) {
    // In the Streamable HTTP transport a 404 tells the client that its session is gone and that it
    // has to initialize again.
    response.writeHead(404).end();
  } else if (request.method === 'DELETE') {
    control.sessions.splice(control.sessions.indexOf(session), 1);
    response.writeHead(204).end();
  } else if (id === undefined) {
    // A message without an id is a notification: it is acknowledged without a body and never
    // reaches execute.
    response.writeHead(202).end();
  } else {
    if (method === 'initialize') {
      // Nothing is awaited between the push and the read, so the last entry is this client's own
      // session.
      control.sessions.push(randomUUID());
      response.setHeader('Mcp-Session-Id', control.sessions.at(-1)!);
    }
    const message = { jsonrpc: '2.0', id, ...execute(site.tools, method, fieldsOf(params)) };
    if (control.format === 'json') return sendJson(response, 200, message);
    // The notice has no id and comes before the answer, so a client must not take the first event
    // for its result.
    const notice = { jsonrpc: '2.0', method: 'notifications/message', params: { level: 'info', data: '处理中' } };
    const events = [notice, message].map((event) => `event: message\r\ndata: ${JSON.stringify(event)}\r\n\r\n`);
    response.writeHead(200, { 'Content-Type': 'text/event-stream; charset=utf-8' }).end(events.join(''));
  }
}

function execute(tools: McpTool[], method: unknown, params: Fields): { result: object } | { error: object } {
  switch (method) {
    case 'initialize': {
      // For example, a request for "2025-06-18" gets that version back, and an unknown one gets
      // "2025-11-25".
      const protocolVersion = PROTOCOLS.includes(params.protocolVersion) ? params.protocolVersion : PROTOCOLS[0];
      return {
        result: { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'development', version: '1.0.0' } },
      };
    }
    case 'tools/list': {
      // One tool per page, so that every client has to follow the cursor.
      const index = Number(params.cursor ?? 0);
      const page = tools.slice(index, index + 1).map(({ name, description, properties }) => ({
        name,
        description,
        inputSchema: { type: 'object', properties, required: Object.keys(properties), additionalProperties: false },
      }));
      // With two tools, no cursor gives the first tool and "1"; cursor "1" gives the second and an
      // undefined nextCursor, which JSON leaves out.
      return { result: { tools: page, nextCursor: index + 1 < tools.length ? String(index + 1) : undefined } };
    }
    case 'tools/call': {
      const tool = tools.find(({ name }) => name === params.name);
      return tool
        ? { result: callTool(tool, fieldsOf(params.arguments)) }
        : { error: { code: -32602, message: 'Unknown tool' } };
    }
    default:
      return { error: { code: -32601, message: 'Method not found' } };
  }
}

/**
 * An error thrown by the tool becomes a normal result with isError set, unlike an unknown tool,
 * which is a JSON-RPC error. The result is serialised without awaiting it, so run has to be
 * synchronous.
 */
function callTool(tool: McpTool, args: Fields): object {
  try {
    return { content: [{ type: 'text', text: JSON.stringify(tool.run(args)) }], isError: false };
  } catch (error) {
    return { content: [{ type: 'text', text: (error as Error).message }], isError: true };
  }
}
