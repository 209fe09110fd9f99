/** The part of the Model Context Protocol that a server of document tools needs. */

type Fields = Record<string, unknown>;

/**
 * `run` may be synchronous or return a promise. It must give something other than undefined, which
 * `callTool` takes for a missing tool.
 */
export interface McpTool {
  name: string;
  description: string;
  /** The schema of each parameter. */
  properties: Fields;
  required?: string[];
  annotations?: { readOnlyHint?: boolean; destructiveHint?: boolean };
  /** What it throws is answered as the tool's failure. */
  run: (parameters: Fields) => unknown;
}

export interface McpMessage {
  id?: number | string;
  method?: string;
  params?: Fields;
}

/**
 * The cursor is the index of a page as text. With three pages, no cursor gives the first page and
 * `nextCursor` "1"; cursor "2" gives the last page and no further cursor. A cursor past the end
 * gives an empty list.
 */
function listPage(pages: readonly (readonly McpTool[])[], cursor: unknown) {
  const index = Number(cursor ?? 0);
  const tools = (pages[index] ?? []).map(({ name, description, annotations, ...schema }) => ({
    name,
    description,
    ...(annotations && { annotations }),
    inputSchema: {
      type: 'object',
      properties: schema.properties,
      required: schema.required ?? [],
    },
  }));
  return { tools, ...(index + 1 < pages.length && { nextCursor: String(index + 1) }) };
}

async function callTool(pages: readonly (readonly McpTool[])[], params: Fields) {
  const tool = pages.flat().find(({ name }) => name === params['name']);
  try {
    // An unknown name leaves `tool` undefined and so `data` too, which the next line turns into a
    // failure.
    const data = await tool?.run((params['arguments'] ?? {}) as Fields);
    if (data === undefined) throw new Error('没有这个工具。');
    return { content: [{ type: 'text', text: JSON.stringify(data) }], structuredContent: data };
  } catch (error) {
    // Failures are reported inside a regular result, marked by `isError`, and not as a protocol
    // error.
    return { isError: true, content: [{ type: 'text', text: String(error) }] };
  }
}

/** Answers nothing to a message that wants no answer. */
export async function answerMcp(
  { id, method, params = {} }: McpMessage,
  pages: readonly (readonly McpTool[])[],
): Promise<object | undefined> {
  // Compared with undefined because 0 is a valid id and must be answered.
  if (id === undefined) return undefined;
  const answers: Record<string, () => unknown> = {
    initialize: () => ({
      protocolVersion: params['protocolVersion'],
      capabilities: { tools: {} },
      serverInfo: { name: 'documents', version: '1.0.0' },
    }),
    ping: () => ({}),
    'tools/list': () => listPage(pages, params['cursor']),
    'tools/call': () => callTool(pages, params),
  };
  // The entries are functions, so just the requested one runs.
  const answer = answers[method ?? ''];
  if (!answer) return { jsonrpc: '2.0', id, error: { code: -32601, message: 'Method not found' } };
  return { jsonrpc: '2.0', id, result: await answer() };
}
