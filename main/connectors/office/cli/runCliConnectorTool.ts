/** The document tools of the connectors that work through a program of their maker. */
import type { JsonObject } from '../../../../shared/jsonObject.ts';
import type { OfficeTool } from '../officeTool.ts';
import { UnfinishedRunError } from '../programs/runOfficeCli.ts';
import type { CliConnector, CliConnectorId, CliRunner } from './cliConnector.ts';
import { kdocsConnector } from './kdocsConnector.ts';
import { larkConnector } from './larkConnector.ts';
import { confirmOfficeOperation } from './operationConsent.ts';
import { findSimpleTool, simpleDocumentTools } from './simpleDocumentTools.ts';

export interface CliToolCall extends CliRunner {
  connector: CliConnectorId;
  method: 'office_tool_help' | 'office_read' | 'office_write';
  tool: string;
  parameters: JsonObject;
  /** Nobody is asked on behalf of an agent that gave up. */
  gaveUp: AbortSignal;
}

const connectors: Record<CliConnectorId, CliConnector> = {
  feishu: larkConnector,
  kdocs: kdocsConnector,
};

export function cliConnectorTools(connector: CliConnectorId): OfficeTool[] {
  const { insertImageTool, commandTools } = connectors[connector];
  return [...simpleDocumentTools(connector), insertImageTool, ...commandTools()];
}

const findTool = (connector: CliConnectorId, name: string) =>
  cliConnectorTools(connector).find((tool) => tool.name === name);

const isCommand = (connector: CliConnectorId, name: string) =>
  connectors[connector].commandTools().some((tool) => tool.name === name);

async function describeTool({ connector, tool, ...runner }: CliToolCall): Promise<OfficeTool> {
  const usage = isCommand(connector, tool)
    ? { usage: await connectors[connector].readUsage(tool, runner) }
    : {};
  // The program's help may have told which parameters it takes.
  const found = findTool(connector, tool);
  if (!found) throw new Error('未找到此文档工具。');
  return { ...found, ...usage };
}

/** How a program turns down a command that it does not understand, before it does anything. */
const misunderstood =
  /unknown (?:shorthand )?(?:command|flag)|required flag|flag needs an argument|invalid argument .* for .* flag/i;

/** A failed run that was to write may have changed the document: its failure then says so. */
async function explainFailure<Result>(work: Promise<Result>, isWrite = false): Promise<Result> {
  try {
    return await work;
  } catch (error) {
    if (!(error instanceof UnfinishedRunError)) throw error;
    const { message, complaint } = error;
    const report = complaint && `工具报告：${complaint}`;
    if (misunderstood.test(complaint)) {
      throw new Error(
        `命令有误，没有执行。请用 app_help 核对参数，或用 app_search 另找操作。${report}`,
        {
          cause: error,
        },
      );
    }
    const caution = isWrite ? '操作可能已经执行，请先用 app_read 读回核对，再决定是否重试。' : '';
    throw new Error(`${message}${caution}${report}`, { cause: error });
  }
}

async function runSimpleTool(call: CliToolCall): Promise<string> {
  const tool = findSimpleTool(call.connector, call.tool);
  if (tool?.write !== (call.method === 'office_write')) {
    throw new Error('该操作未在此连接器中开放。');
  }
  const args = tool.args(call.parameters);
  call.assertActive();
  return explainFailure(call.run(args), tool.write);
}

/** Everything is checked first; then the user is asked, where that is due; only then it runs. */
export async function runCliConnectorTool(call: CliToolCall): Promise<unknown> {
  const { connector, method, tool, parameters } = call;
  if (method === 'office_tool_help') return explainFailure(describeTool(call));
  const isImage = tool === 'insert_image';
  if (!isImage && !isCommand(connector, tool)) return runSimpleTool(call);
  const { learn, prepare, prepareImage } = connectors[connector];
  await explainFailure(learn(tool, call));
  if (findTool(connector, tool)?.write !== (method === 'office_write')) {
    throw new Error('请核对读写类型，写入须通过 app_write 审批。');
  }
  if (isImage && !parameters['local_file']) {
    throw new Error('请提供本地图片路径 local_file。');
  }
  const execute = isImage ? prepareImage(parameters, call) : prepare(tool, parameters, call);
  const upload = await confirmOfficeOperation(call);
  return explainFailure(execute(upload), method === 'office_write');
}
