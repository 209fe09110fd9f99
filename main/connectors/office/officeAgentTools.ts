/*
 * Decides whether a request from the agent may go ahead, and passes it to the connector it is
 * meant for. Opening a link and listing the connections are answered here without a connector. Any
 * other call has to get past the pause switch, the check of the stored connection and the check of
 * its arguments, in this order, before it goes either to a command line program or to an MCP
 * session. The activity check is repeated after the waits in between, so that an answer is not
 * handed to a call that has ended meanwhile.
 */
import { classifyCloudDocLink } from '../../../shared/cloudDocs.ts';
import { connectorCatalog } from '../../../shared/connectorCatalog.ts';
import type { OwnerContext } from '../../cloud/owner.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { readPausedConnectors } from '../connectorPreferences.ts';
import { runCliConnectorTool, cliConnectorTools } from './cli/runCliConnectorTool.ts';
import { pageOfficeTools } from './cli/toolPages.ts';
import { runMcpConnectorTool } from './mcp/runMcpConnectorTool.ts';
import { readOfficeConnectionStates, TENCENT_EXPIRED } from './officeConnections.ts';
import {
  isOfficeConnectorId,
  type OfficeConnectorId,
  officeConnectorNames,
} from './officeConnectors.ts';
import {
  hasConnection,
  isTencentTokenExpired,
  readKdocsOwner,
  readTencentToken,
} from './officeRecords.ts';
import { runOfficeCli } from './programs/runOfficeCli.ts';

const LONGEST_LINK = 8_192;
const LONGEST_PARAMETERS = 20_000;

export interface OfficeAgentCall extends OwnerContext {
  /** Begins with "office_". */
  method: string;
  /**
   * Comes from the agent as it is; readRequest and openLink check the values before they are used.
   */
  args: JsonObject;
  /** Nobody is asked on behalf of an agent that gave up. */
  gaveUp: AbortSignal;
}

const toolMethods = [
  'office_tencent_recent',
  'office_list_tools',
  'office_tool_help',
  'office_read',
  'office_write',
] as const;
export type OfficeToolMethod = (typeof toolMethods)[number];

/** A call whose connector is connected and whose arguments have the right form. */
export interface OfficeToolRequest extends Omit<OfficeAgentCall, 'method'> {
  method: OfficeToolMethod;
  operation: string;
  parameters: JsonObject;
}

/** The chat's view opens the address when it reads this answer. */
function openLink(link: unknown) {
  // The pattern admits only http and https, so a file address is refused before it is parsed.
  // URL.parse answers null for a malformed address where the constructor would throw, which lets
  // one message cover all the cases.
  const isLink =
    typeof link === 'string' && link.length <= LONGEST_LINK && /^https?:\/\//i.test(link);
  const url = isLink ? URL.parse(link) : null;
  if (!url || url.username || url.password) {
    throw new Error('请提供不含账号密码的 HTTP 或 HTTPS 网址。');
  }
  return {
    orvanePreviewUrl: link,
    target: classifyCloudDocLink(link) ? '资料库文档预览' : '内置浏览器',
    message:
      '已请求当前会话右侧展示页面。未验证网页登录或读取内容。请勿重复打开，读取或编辑云文档请使用连接器。',
  };
}

async function listConnections(owner: string, isPaused: (id: OfficeConnectorId) => boolean) {
  const states = Object.entries(await readOfficeConnectionStates(owner));
  return Object.fromEntries(
    states.map(([id, state]) => {
      // Only a working connection is shown as paused. A connector that is disconnected or in error
      // keeps that state, because switching it on again would not help.
      const isKept = state.state === 'connected' && isPaused(id as OfficeConnectorId);
      return [id, isKept ? { state: 'paused' } : state];
    }),
  );
}

async function assertConnected(owner: string, connector: OfficeConnectorId): Promise<void> {
  if (!(await hasConnection(owner, connector))) {
    throw new Error(`请先在应用市场连接${officeConnectorNames[connector].name}。`);
  }
  // Two different failures: no connection on record, and a token already known to be refused. The
  // second saves opening a session that would fail. A missing token passes here and is reported by
  // readSettings.
  const token = connector === 'tencent-docs' && (await readTencentToken(owner));
  if (token && (await isTencentTokenExpired(owner, token))) throw new Error(TENCENT_EXPIRED);
}

function readRequest(call: OfficeAgentCall): OfficeToolRequest {
  const { operation, parameters = {} } = call.args;
  const method = toolMethods.find((name) => name === call.method);
  if (!method) throw new Error('未知的文档工具。');
  const isNamed = typeof operation === 'string';
  if (method === 'office_tool_help' && !isNamed) throw new Error('请指定工具名称。');
  const isCall = method === 'office_read' || method === 'office_write';
  // Looks at the raw argument and not at the default above, so a read or write without parameters
  // is refused although the other methods may leave them out. An array fails as well. The limit
  // counts JSON: a value of 20,000 letters under the key "a" makes 20,008 characters and is too
  // long.
  const isFitting =
    isNamed &&
    isObject(call.args['parameters']) &&
    JSON.stringify(parameters).length <= LONGEST_PARAMETERS;
  if (isCall && !isFitting) throw new Error('文档工具参数无效。');
  // For the methods that only list or explain, a missing operation becomes an empty name and
  // unsuitable parameters become an empty object.
  return {
    ...call,
    method,
    operation: isNamed ? operation : '',
    parameters: isObject(parameters) ? parameters : {},
  };
}

async function runCommand(
  connector: 'feishu' | 'kdocs',
  { owner, method, args, operation, parameters, assertActive, gaveUp }: OfficeToolRequest,
): Promise<unknown> {
  if (method === 'office_list_tools') return pageOfficeTools(cliConnectorTools(connector), args);
  if (method === 'office_tencent_recent') throw new Error('未知的文档工具。');
  // The record of the KDocs login is read without an owner: there is one for the computer, not one
  // for each account. Without this comparison an account could work in the documents of whoever
  // logged in last. Listing the tools above does not need the login.
  if (connector === 'kdocs' && (await readKdocsOwner()) !== owner) {
    throw new Error('请重新授权金山文档。');
  }
  return runCliConnectorTool({
    connector,
    method,
    tool: operation,
    parameters,
    assertActive,
    gaveUp,
    // The owner and connector are bound here, so the command code chooses just the command and,
    // where it needs one, the working directory.
    run: (command, cwd) =>
      runOfficeCli(owner, connector, command, { assertActive, ...(cwd !== undefined && { cwd }) }),
  });
}

/** Serves what the agent asks of the user's online documents; a failure's text is for the agent. */
export async function runOfficeAgentTool(call: OfficeAgentCall): Promise<unknown> {
  const { owner, method, args, assertActive } = call;
  assertActive();
  // Answered before the pause and connection checks, since showing an address needs no connector.
  if (method === 'office_open_link') return openLink(args['url']);
  const paused = await readPausedConnectors(owner);
  assertActive();
  const isPaused = (id: OfficeConnectorId) => paused.includes(officeConnectorNames[id].preference);
  if (method === 'office_list_connections') {
    const states = await listConnections(owner, isPaused);
    assertActive();
    return states;
  }
  // The recent documents exist for Tencent Docs alone, so a provider sent with that method is
  // ignored.
  const connector = method === 'office_tencent_recent' ? 'tencent-docs' : args['provider'];
  // Must come before the id is used as a key: "toString" would otherwise find an inherited member
  // of officeConnectorNames.
  if (!isOfficeConnectorId(connector)) throw new Error('本地连接器无效。');
  if (isPaused(connector)) {
    const { title } = connectorCatalog[officeConnectorNames[connector].preference];
    throw new Error(`${title}已暂停，请在连接器菜单中打开开关。`);
  }
  await assertConnected(owner, connector);
  assertActive();
  const request = readRequest(call);
  const answer =
    connector === 'feishu' || connector === 'kdocs'
      ? await runCommand(connector, request)
      : await runMcpConnectorTool(connector, request);
  assertActive();
  return answer;
}
