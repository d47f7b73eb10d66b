/*
 * Checks the tools a server lists, the arguments sent to them and the results that come back.
 * `readToolPages` admits only tools whose schema passed `validSchema`, and `checkArguments` relies
 * on that when it applies the schema. If the arguments don't fit, `wrongArguments` runs the same
 * check for each name to explain the error.
 */
import { type Fields, fieldsOf, isFields, textsOf } from '#shared/lib/fields';
import { explainedError, fail } from './errors.ts';
import { inputValid, validSchema } from './schema.ts';
import { compactJson, isText } from './values.ts';

const MAX_TOOLS = 2000;
const MAX_CURSORS = 100;
const MAX_CURSOR_LENGTH = 4096;
const MAX_DESCRIPTION_LENGTH = 16_384;
const MAX_ARGUMENTS_LENGTH = 1_048_576;
const TOOL_NAME = /^[\w.-]{1,128}$/;

export type McpTool = Fields & { name: string; inputSchema: Fields };

/** Follows the cursors to the last page, and returns the tools by name. */
export async function readToolPages(requestPage: (params: object) => Promise<unknown>): Promise<Map<string, McpTool>> {
  const tools = new Map<string, McpTool>();
  const cursors = new Set<string>();
  for (let cursor: string | undefined; ;) {
    const { tools: listed, nextCursor } = fieldsOf(await requestPage({ cursor }));
    if (!Array.isArray(listed)) fail('INVALID_SERVER_RESPONSE');
    for (const tool of listed) {
      // The map spans all pages, so a name that returns on a later page is refused as well.
      if (!isTool(tool) || tools.has(tool.name)) fail('INVALID_TOOL_SCHEMA');
      // The size is taken after the insertion: the 2000th tool passes and the 2001st fails.
      if (tools.set(tool.name, tool).size > MAX_TOOLS) fail('TOO_MANY_TOOLS');
    }
    if (nextCursor === undefined) return tools;
    // A repeated cursor would make the loop endless. With at most 100 cursors after the first
    // request, no more than 101 pages are read.
    if (!isText(nextCursor, MAX_CURSOR_LENGTH) || cursors.has(nextCursor) || cursors.size >= MAX_CURSORS) {
      fail('INVALID_SERVER_RESPONSE');
    }
    cursor = nextCursor;
    cursors.add(cursor);
  }
}

function isTool(value: unknown): value is McpTool {
  const { name, inputSchema, description = '' } = fieldsOf(value);
  return (
    typeof name === 'string' &&
    TOOL_NAME.test(name) &&
    fieldsOf(inputSchema).type === 'object' &&
    validSchema(inputSchema) &&
    typeof description === 'string' &&
    description.length <= MAX_DESCRIPTION_LENGTH
  );
}

/** Returns the arguments as the server will decode them. */
export function checkArguments({ inputSchema }: McpTool, args: unknown): Fields {
  // The check runs on the decoded JSON and not on the original object, in which a `Date`, for
  // example, isn't yet text.
  const text = compactJson(args);
  const decoded: unknown = isText(text, MAX_ARGUMENTS_LENGTH) && JSON.parse(text);
  if (!isFields(decoded)) return fail('INVALID_TOOL_ARGUMENTS');
  if (inputValid(inputSchema, decoded)) return decoded;
  throw explainedError('INVALID_TOOL_ARGUMENTS', wrongArguments(inputSchema, decoded).join('、'));
}

/** Returns the names of the arguments that are missing, unknown or of a wrong form. */
function wrongArguments({ properties, additionalProperties, required }: Fields, args: Fields): string[] {
  const needed = textsOf(required);
  // Each name is tested alone. If `a` is required and no others are allowed, `{b: 1}` yields both
  // `a` and `b`. The list can be empty when another keyword failed, such as a `oneOf` at the top.
  return [...new Set([...needed, ...Object.keys(args)])].filter((name) => {
    const schema = { properties, additionalProperties, required: needed.filter((other) => other === name) };
    return !inputValid(schema, Object.hasOwn(args, name) ? { [name]: args[name] } : {});
  });
}

export function checkToolResult(result: unknown): unknown {
  // A result that reports a tool's error is valid too and is returned whole. Only its form is
  // checked here.
  const { content, isError = false } = fieldsOf(result);
  const hasBlocks = Array.isArray(content) && content.every((block) => typeof fieldsOf(block).type === 'string');
  return hasBlocks && typeof isError === 'boolean' ? result : fail('INVALID_SERVER_RESPONSE');
}
