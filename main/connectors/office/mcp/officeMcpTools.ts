/*
 * Turns the tool list of an MCP service into tools the agent may use, and carries out the calls to
 * them. Listing follows the service's pages and sorts each tool by its name into read or write; a
 * tool that gets no kind, or whose schema cannot be used, is dropped. The resulting write flag is
 * what the session code later compares with the method the agent used. The two halves depend on
 * each other: the listing hides the token type of wps365 tools from the agent, and the call puts
 * it back.
 */
import type { Client, Tool } from '@modelcontextprotocol/client';
import { cutText } from '../../../../shared/cutText.ts';
import { isObject, type JsonObject } from '../../../../shared/jsonObject.ts';
import type { OfficeTool } from '../officeTool.ts';
import { readComplaint } from '../toolComplaint.ts';
import { answered, isTokenRefusal, type OfficeMcpSettings } from './officeMcpClient.ts';

export type OfficeMcpConnector = OfficeMcpSettings['connector'];

const LIST_LIMIT_MS = 8_000;
const CALL_LIMIT_MS = 20_000;
const MOST_CURSORS = 100;
const LONGEST_NAME = 128;
const LONGEST_RESULT = 320_000;
const PREVIEW_LENGTH = 120_000;
const LONGEST_REFUSAL = 1_000;

/** The tools of Tencent Docs that list recent documents; the first that is offered is used. */
export const recentDocumentTools = [
  'manage.recent_online_file',
  'recent_online_file',
  'recent_documents',
];

/** Their names do not tell that they only read. */
const tencentReadTools = [...recentDocumentTools, 'ocr.extract', 'doc.compare_documents'];
/** These ask how far a task is, whose name often holds a word for a change. */
const progressQuery =
  /^(?!(?:.*[_.-])?(?:set|update|edit|reset|write|delete)[_.-]).*[_.-]progress$/i;

/** Finds a word as a whole part of a name, between its ends, "_", "." and "-". */
const wordsIn = (words: string) =>
  new RegExp(`(?:^|[_.-])(?:${words.trim().split(/\s+/).join('|')})(?=$|[_.-])`, 'i');

/**
 * A hit here outweighs the other rules, for both connectors: "manage.refresh_token" is dropped
 * because "token" stands between "_" and the end. As words count only as whole parts, "tokens"
 * would not be a hit.
 */
const barredWords = wordsIn(
  'token credential secret auth oauth openapi request api exec proxy shell admin login logout',
);
const writeWords = wordsIn(`
  create update edit append insert write replace patch add set upload export download import move
  copy rename sort clear delete remove share publish grant transfer send restore invite reset merge
  unmerge duplicate apply batch_set revoke trash convert save start`);
const readWords = wordsIn(`
  read search list get fetch query describe find lookup check count inspect preview recent
  references info show metadata detail`);
const wps365Subjects =
  /^(?:drive|airpage|airsheet|dbsheet|file|sheet|doc|document|slide|table|spreadsheet|presentation|wiki|storage)[_.-]/i;

/** A tool without a kind is not offered to the agent. */
export function classifyOfficeMcpTool(
  name: string,
  connector: OfficeMcpConnector,
): 'read' | 'write' | undefined {
  // The name must be 1 to 128 ASCII letters, digits, "_", "." or "-"; anything else leaves the
  // tool without a kind.
  if (name.length > LONGEST_NAME || !/^[\w.-]+$/.test(name) || barredWords.test(name)) return;
  // Without this step "manage.import_progress" would count as a write because of "import".
  // "manage.set_progress" is kept out by the lookahead and goes on to the general rule, where
  // "set" makes it a write.
  const isTencentRead = tencentReadTools.includes(name) || progressQuery.test(name);
  if (connector === 'tencent-docs' && isTencentRead) return 'read';
  if (connector === 'wps365' && !wps365Subjects.test(name)) return;
  // In doubt a tool is a write, which costs the user a confirmation but does not let a change
  // through unasked. A write word beats a read word, so "search_and_replace" is a write, and so is
  // a name with neither kind of word.
  return !writeWords.test(name) && readWords.test(name) ? 'read' : 'write';
}

const recordOf = (value: unknown): JsonObject => (isObject(value) ? value : {});

export const propertiesOf = ({ inputSchema }: Pick<OfficeTool, 'inputSchema'>): JsonObject =>
  recordOf(inputSchema['properties']);

/** The user's own rights are the only ones that calls are made with, so nobody else chooses. */
function withoutTokenType(schema: JsonObject): JsonObject | undefined {
  // A wps365 tool that does not list "delegated" as a token type is not offered at all, because
  // callOfficeMcpTool sends that value with every wps365 call. The property also has to leave
  // "required", or the agent would be asked for a parameter that it cannot see.
  const { token_type: tokenType, ...properties } = recordOf(schema['properties']);
  const allowed = recordOf(tokenType)['enum'];
  if (!Array.isArray(allowed) || !allowed.includes('delegated')) return undefined;
  const { required } = schema;
  return {
    ...schema,
    properties,
    ...(Array.isArray(required) && { required: required.filter((name) => name !== 'token_type') }),
  };
}

const localFile = {
  type: 'string',
  description: '本机文件绝对路径，替代 base64 内容字段。仅支持平台声明的内容字段。',
};

/**
 * Declaring the property is what admits a local file: runTool refuses "local_file" for a tool
 * whose schema lacks it.
 */
function withLocalFile(name: string, schema: JsonObject): JsonObject {
  if (!/upload_image|add_image|image_upload|upload_media|upload_file/.test(name)) return schema;
  return { ...schema, properties: { ...recordOf(schema['properties']), local_file: localFile } };
}

function toOfficeTool(tool: Tool, connector: OfficeMcpConnector): OfficeTool | undefined {
  const { name, description = '', annotations = {} } = tool;
  const kind = classifyOfficeMcpTool(name, connector);
  const schema = recordOf(tool.inputSchema);
  const inputSchema =
    connector === 'wps365' ? withoutTokenType(schema) : withLocalFile(name, schema);
  if (!kind || !inputSchema) return undefined;
  const { readOnlyHint, destructiveHint } = annotations;
  // The service's hints can only make a tool stricter. A "get_" tool marked destructive becomes a
  // write, but a read-only hint does not turn a write into a read.
  const write = kind === 'write' || readOnlyHint === false || destructiveHint === true;
  return { name, description, inputSchema, write };
}

export async function listOfficeMcpTools(
  client: Client,
  connector: OfficeMcpConnector,
): Promise<OfficeTool[]> {
  const tools: OfficeTool[] = [];
  const seen = new Set<string>();
  // There is no end condition; the loop is left by a page without a next cursor or by the error
  // below.
  for (let cursor: string | undefined; ;) {
    const request = client.request(
      { method: 'tools/list', ...(cursor !== undefined && { params: { cursor } }) },
      { timeout: LIST_LIMIT_MS },
    );
    const page = await answered(connector, request);
    tools.push(...page.tools.flatMap((tool) => toOfficeTool(tool, connector) ?? []));
    cursor = page.nextCursor;
    if (!cursor) return tools;
    // A cursor that comes back would loop forever, and a service that keeps inventing new ones is
    // stopped after 101 pages: the first one and 100 with a cursor. It fails instead of returning
    // a part, so that a missing tool is not mistaken for one that the account lacks.
    if (seen.has(cursor) || seen.size >= MOST_CURSORS) {
      throw new Error('平台工具列表分页异常，未能取得完整清单。');
    }
    seen.add(cursor);
  }
}

export type OfficeToolCall = (name: string, parameters: JsonObject) => Promise<unknown>;

/**
 * A tool's data, or its beginning when it is longer than an agent can take. A call without an
 * answer may have done its work, so it fails with the advice to look before it is repeated.
 */
export async function callOfficeMcpTool(
  client: Client,
  connector: OfficeMcpConnector,
  name: string,
  parameters: JsonObject,
): Promise<unknown> {
  const { ProtocolError } = await import('@modelcontextprotocol/client');
  // The token type comes last, so it replaces whatever the agent may have sent under that name.
  const sent = { ...parameters, ...(connector === 'wps365' && { token_type: 'delegated' }) };
  const result = await client
    .callTool({ name, arguments: sent }, { timeout: CALL_LIMIT_MS })
    .catch((error: unknown) => {
      // The refusal must leave here unchanged, since runMcpConnectorTool recognises it by the same
      // check and then marks the token as expired.
      if (isTokenRefusal(error)) throw error;
      if (error instanceof ProtocolError) throw new Error(cutText(error.message, LONGEST_REFUSAL));
      return undefined;
    });
  // No result means that the call failed without a protocol answer; the message then has no
  // report. With isError the service did answer, and its text parts are added.
  if (!result || result.isError) {
    const said = result?.content.map((part) => (part.type === 'text' ? part.text : '')).join('\n');
    const report = said && `平台报告：${readComplaint(said)}`;
    throw new Error(
      `平台未完成 ${name}，请检查授权范围和文档参数，回读后再决定是否重试。${report ?? ''}`,
    );
  }
  const data = result.structuredContent ?? result.content;
  const text = JSON.stringify(data) ?? '';
  // The limit counts characters of JSON. A result of 300,000 goes out whole as data, while one of
  // 320,001 is reduced to a string of at most about 120,000, which is cut anywhere and so need not
  // parse.
  if (text.length <= LONGEST_RESULT) return data;
  const preview = cutText(text, PREVIEW_LENGTH);
  return { truncated: true, preview, message: '结果过长，请缩小查询范围。' };
}
