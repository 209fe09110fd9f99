/** The document tools of the connectors that speak the Model Context Protocol. */
import type { Client } from '@modelcontextprotocol/client';
import type { JsonObject } from '../../../../shared/jsonObject.ts';
import { confirmOfficeOperation, fillOfficeContentField } from '../cli/operationConsent.ts';
import { pageOfficeTools } from '../cli/toolPages.ts';
import type { OfficeToolRequest } from '../officeAgentTools.ts';
import { TENCENT_EXPIRED } from '../officeConnections.ts';
import { markTencentTokenExpired, readTencentToken } from '../officeRecords.ts';
import type { OfficeTool } from '../officeTool.ts';
import { installOfficeCli } from '../programs/installOfficeCli.ts';
import { wps365Check } from '../programs/loginOfficeCli.ts';
import { officeCliEnvironment, runOfficeCli } from '../programs/runOfficeCli.ts';
import { isTokenRefusal, type OfficeMcpSettings, openOfficeMcpClient } from './officeMcpClient.ts';
import {
  callOfficeMcpTool,
  listOfficeMcpTools,
  type OfficeMcpConnector,
  type OfficeToolCall,
  propertiesOf,
  recentDocumentTools,
} from './officeMcpTools.ts';
import { prepareTencentDocsImage, tencentDocsInsertImageTool } from './tencentImages.ts';

/**
 * Gathers what a session needs to open: a stored token for Tencent Docs, a program with its
 * environment for wps365. The token stays in the settings so that a later refusal can be recorded
 * against exactly the one that was used.
 */
async function readSettings(
  connector: OfficeMcpConnector,
  { owner, assertActive }: OfficeToolRequest,
): Promise<OfficeMcpSettings> {
  if (connector === 'tencent-docs') {
    const token = await readTencentToken(owner);
    if (!token) throw new Error(TENCENT_EXPIRED);
    return { connector, token };
  }
  // A login that has lapsed is told in the tool's own words, not as a failed session.
  await runOfficeCli(owner, connector, wps365Check, { assertActive });
  const program = await installOfficeCli(connector);
  return { connector, program, env: officeCliEnvironment(owner, connector) };
}

/**
 * Null and undefined take the fallback. Other values are not converted, so the text "2" is refused
 * like 0 or 1.5; a limit of 51 fails because the most is 50.
 */
function pageNumber(value: unknown, fallback: number, most: number): number {
  const number = value ?? fallback;
  if (Number.isInteger(number) && Number(number) >= 1 && Number(number) <= most) {
    return Number(number);
  }
  throw new Error('最近文档的页码或条目数无效。');
}

/** The parameters of the tool for recent documents, as far and in the form that it declares them. */
function recentParameters(tool: OfficeTool, { page, limit }: JsonObject): JsonObject {
  // With page 2 and no limit this gives num 2 and count 15. A tool that declares num as a string
  // and has no order_by receives num "2" and no order_by.
  const values = { num: pageNumber(page, 1, 100), count: pageNumber(limit, 15, 50), order_by: 0 };
  const declared = propertiesOf(tool);
  // Searching the serialised schema also finds a string type nested in a union. It relies on the
  // filter below having run first, because an undeclared name would serialise to undefined, which
  // has no includes.
  const isText = (name: string) => JSON.stringify(declared[name]).includes('"type":"string"');
  return Object.fromEntries(
    Object.entries(values)
      .filter(([name]) => Object.hasOwn(declared, name))
      .map(([name, value]) => [name, isText(name) ? String(value) : value]),
  );
}

function listRecent(
  tools: readonly OfficeTool[],
  args: JsonObject,
  call: OfficeToolCall,
): Promise<unknown> {
  // The order of recentDocumentTools decides which tool wins, not the order in which the service
  // lists them.
  const tool = recentDocumentTools
    .map((name) => tools.find((candidate) => candidate.name === name))
    .find((candidate) => candidate !== undefined);
  // Nobody is asked for consent on this path, so a tool that the service's hints have turned into
  // a write is refused here.
  if (!tool || tool.write) {
    throw new Error('这个腾讯文档账号暂未开放最近文档接口，可按标题搜索或浏览云空间。');
  }
  return call(tool.name, recentParameters(tool, args));
}

async function insertImage(
  tool: OfficeTool,
  tools: readonly OfficeTool[],
  request: OfficeToolRequest,
  call: OfficeToolCall,
): Promise<unknown> {
  const { method, parameters } = request;
  if (method !== 'office_write' || !parameters['local_file']) {
    throw new Error('请通过 app_write 提供图片路径。');
  }
  // Preparing checks the target before the user is asked, so a call that could not succeed does
  // not bring up a confirmation. Nothing is sent until insert runs.
  const insert = prepareTencentDocsImage(tools, parameters);
  const upload = await confirmOfficeOperation({
    ...request,
    connector: 'tencent-docs',
    tool: tool.name,
    declared: propertiesOf(tool),
  });
  if (!upload) throw new Error('请提供图片路径。');
  return insert(upload, call);
}

async function runTool(
  connector: OfficeMcpConnector,
  tool: OfficeTool | undefined,
  request: OfficeToolRequest,
  call: OfficeToolCall,
): Promise<unknown> {
  const { method, parameters } = request;
  // An unknown tool has an undefined write flag, which equals neither true nor false, so this one
  // comparison also rejects a missing tool. It works both ways: office_read cannot reach a write,
  // and office_write cannot be used for a read, which would ask for consent without need.
  if (tool?.write !== (method === 'office_write')) throw new Error('此操作未在连接器中开放。');
  if (!tool.write) return call(tool.name, parameters);
  const declared = propertiesOf(tool);
  // Checked before the confirmation, so that the user is not asked about a file that the tool has
  // no field for.
  if (parameters['local_file'] !== undefined && !Object.hasOwn(declared, 'local_file')) {
    throw new Error('该操作不支持本地文件。');
  }
  const upload = await confirmOfficeOperation({
    ...request,
    connector,
    tool: tool.name,
    declared,
  });
  // With a file, its content is put into a field that the tool declares; without one the agent's
  // parameters go out as they came.
  return call(
    tool.name,
    upload ? fillOfficeContentField(parameters, declared, upload) : parameters,
  );
}

async function runInSession(
  client: Client,
  connector: OfficeMcpConnector,
  request: OfficeToolRequest,
): Promise<unknown> {
  const { method, args, operation, assertActive } = request;
  // All tool calls of the session go through this wrapper. The first check keeps a request from
  // being sent once the call is no longer active, the second keeps its data from being handed on
  // if that happened while waiting.
  const call: OfficeToolCall = async (name, parameters) => {
    assertActive();
    const data = await callOfficeMcpTool(client, connector, name, parameters);
    assertActive();
    return data;
  };
  const offered = await listOfficeMcpTools(client, connector);
  assertActive();
  // The combined picture tool exists only here and not at the service, so it is kept apart from
  // the offered ones. Listing and help show both kinds, while insertImage and listRecent get the
  // offered ones, which can really be called.
  const added = connector === 'tencent-docs' ? tencentDocsInsertImageTool(offered) : [];
  const tools = [...added, ...offered];
  const tool = tools.find(({ name }) => name === operation);
  if (method === 'office_list_tools') return pageOfficeTools(tools, args);
  if (method === 'office_tencent_recent') return listRecent(offered, args, call);
  if (method === 'office_tool_help') {
    if (!tool) throw new Error('该账号的文档接口没有提供此操作。');
    return tool;
  }
  // Compares the object, not the name. If the service has an insert_image of its own, nothing was
  // added and the call goes to runTool like any other.
  if (tool && added.includes(tool)) return insertImage(tool, offered, request, call);
  return runTool(connector, tool, request, call);
}

export async function runMcpConnectorTool(
  connector: OfficeMcpConnector,
  request: OfficeToolRequest,
): Promise<unknown> {
  const { owner, assertActive } = request;
  const settings = await readSettings(connector, request);
  assertActive();
  try {
    return await openOfficeMcpClient(settings, (client) =>
      runInSession(client, connector, request),
    );
  } catch (error) {
    // Only a refused Tencent token is translated; other errors keep their text. The activity check
    // comes before the record is changed, and a failure to write that record is ignored so that
    // the agent still learns that the authorisation has expired.
    if (settings.connector !== 'tencent-docs' || !isTokenRefusal(error)) throw error;
    assertActive();
    await markTencentTokenExpired(owner, settings.token).catch(() => undefined);
    throw new Error(TENCENT_EXPIRED);
  }
}
