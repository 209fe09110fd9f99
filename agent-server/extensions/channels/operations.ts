/** What each application can do for the agent, and how the core is asked for it. */
import {
  isReadOperation,
  wechatAppOperations,
  wecomTools,
} from '../../../shared/channelOperations.ts';
import {
  type MatrixAgentOperation,
  matrixAgentOperations,
} from '../../../shared/matrixOperations.ts';
import { weChatTools } from '../../../shared/weChatTools.ts';
import type { JsonObject } from '../../contracts.ts';

/** The service itself tells the operations of these, so the core lists them. */
export const officeApps = ['feishu', 'tencent-docs', 'kdocs', 'wps365'] as const;
export const apps = ['wechat', 'wecom', 'matrix', ...officeApps] as const;
export type App = (typeof apps)[number];
type ListedApp = Exclude<App, (typeof officeApps)[number]>;

export const isOfficeApp = (app: App): app is (typeof officeApps)[number] =>
  officeApps.some((office) => office === app);

export interface AppCall {
  app: App;
  account_key?: string | undefined;
  operation: string;
  parameters: JsonObject;
}

export interface AppOperation {
  name: string;
  description: string;
  /** Changes nothing and sends nothing. */
  reads: boolean;
  parameters: unknown;
  /** Valid parameters. */
  example?: object;
  /** The core's tool, and what it takes. */
  method: string;
  argumentsOf: (call: AppCall) => JsonObject;
}

const kinds = [
  ['#', 'whole number from 0'],
  ['[]', 'list'],
  ['{}', 'object'],
] as const;

/** Tells the model `?start#` as `start: whole number from 0, optional`. */
function describeField(field: string): [string, string] {
  const name = field.replace(/^\?/, '').replace(/(?:#|\[\]|\{\})$/, '');
  const kind = kinds.find(([mark]) => field.endsWith(mark))?.[1] ?? 'text';
  return [name, field.startsWith('?') ? `${kind}, optional` : kind];
}

const describeFields = (fields: readonly string[]) => Object.fromEntries(fields.map(describeField));

const whole = ({ account_key, operation, parameters }: AppCall) => ({
  account_key,
  operation,
  parameters,
});

interface ListedTool {
  reads?: boolean;
  description: string;
  fields: readonly string[];
}

/** Operations that are tools of the core by themselves. */
function toolOperations(tools: Readonly<Record<string, ListedTool>>): AppOperation[] {
  return Object.entries(tools).map(([name, { reads = true, description, fields }]) => {
    const parameters = describeFields(fields);
    const argumentsOf = ({ account_key, parameters: given }: AppCall) => {
      // The core would pass over it, and do something else than what was asked.
      const unknown = Object.keys(given).find((key) => !Object.hasOwn(parameters, key));
      if (unknown) throw new Error(`${name} 没有参数 ${unknown}，请先用 app_help 查看。`);
      return { ...given, account_key };
    };
    return { name, description, reads, parameters, method: name, argumentsOf };
  });
}

const weChatApi = Object.entries(wechatAppOperations).map(([name, operation]) => {
  const reads = isReadOperation(operation);
  const { description, fields } = operation;
  return {
    name,
    description,
    reads,
    parameters: describeFields(reads ? [...fields, '?result_offset#'] : fields),
    method: reads ? 'wechat_read' : 'wechat_write',
    argumentsOf: whole,
  };
});

const matrixOperations = Object.entries<MatrixAgentOperation>(matrixAgentOperations).map(
  ([name, { isRequest, ...about }]) => ({
    ...about,
    name,
    reads: !isRequest,
    method: 'matrix_operation',
    argumentsOf: whole,
  }),
);

export const appOperations: Readonly<Record<ListedApp, readonly AppOperation[]>> = {
  wechat: [...toolOperations(weChatTools), ...weChatApi],
  wecom: toolOperations(wecomTools),
  matrix: matrixOperations,
};

export function findOperation(app: ListedApp, name: string): AppOperation {
  const operation = appOperations[app].find((known) => known.name === name);
  if (operation) return operation;
  throw new Error(`没有操作 ${name}，请先用 app_search 查找。`);
}
