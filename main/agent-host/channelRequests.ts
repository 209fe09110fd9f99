/** What the agent asks of the user's channels, documents and the public web. */
import { loadChannelAccounts } from '../../shared/channelAccounts.ts';
import { accountRevision, assertAccountRevision } from '../cloud/accountSwitch.ts';
import { ownerContext } from '../cloud/owner.ts';
import { runChannelOperation } from '../connectors/channels/channelOperations.ts';
import { readPausedConnectors } from '../connectors/connectorPreferences.ts';
import { runOfficeAgentTool } from '../connectors/office/officeAgentTools.ts';
import { isObject, type JsonObject } from '../../shared/jsonObject.ts';
import { workForAccount } from './accountWork.ts';
import { type ChannelRequest, runAccountTool } from './channels/accountTools.ts';
import { runMatrixAgentTool } from './channels/matrixTools.ts';
import { findSearchProxy } from './channels/searchProxy.ts';
import { ClientRegistry, isClientId } from './clientRegistry.ts';

type CloudRequest = (action: string, data: JsonObject) => Promise<unknown>;

/** What a call runs with: the records of one account, as long as it is the signed-in one. */
interface ChannelToolContext {
  owner: string;
  assertActive: () => void;
  request: ChannelRequest;
  /** Asks the service's area for all kinds of things; absent in calls that stay on this computer. */
  cloud?: CloudRequest;
}

interface ToolCall {
  method: string;
  args: JsonObject;
  revision: number;
  gaveUp: AbortSignal;
}

const recordOf = (value: unknown): JsonObject => (isObject(value) ? value : {});

/** The service gets one kind of question, and nothing else that the agent has sent along. */
function searchPayload({ policy, query, url, offset }: JsonObject): JsonObject {
  if (policy === true) return { policy };
  return typeof query === 'string' ? { query } : { url, offset };
}

/** Calls for an account whose credentials are kept here need no service. */
function isLocal({ method, args: { account_key: key } }: ToolCall): boolean {
  const isOwnAccount = typeof key === 'string' && key.startsWith('wechat:manual:');
  return isOwnAccount || method === 'list_local_wechat_accounts';
}

function withContext(
  call: ToolCall,
  work: (context: ChannelToolContext) => Promise<unknown>,
): Promise<unknown> {
  const { revision, gaveUp } = call;
  const assertActive = () => assertAccountRevision(revision);
  const requestFor =
    (owner: string, ask?: CloudRequest): ChannelRequest =>
    (operation, data) =>
      runChannelOperation(owner, operation, data, assertActive, ask, undefined, gaveUp);
  if (isLocal(call)) {
    const { owner } = ownerContext(revision);
    return work({ owner, assertActive, request: requestFor(owner) });
  }
  return workForAccount(revision, ({ owner, request }) => {
    const relay: CloudRequest = (...ask) => request('channel-auth', ...ask);
    const cloud: CloudRequest = (...ask) => request('cloud', ...ask);
    return work({ owner, assertActive, request: requestFor(owner, relay), cloud });
  });
}

async function listAccounts({ owner, request, assertActive }: ChannelToolContext) {
  const paused = await readPausedConnectors(owner);
  const { accounts, incomplete } = await loadChannelAccounts(request);
  assertActive();
  const connectors = { wechat: 'wechat-publisher', wecom: 'wecom-documents' } as const;
  const isOn = ({ platform }: (typeof accounts)[number]) => !paused.includes(connectors[platform]);
  return { accounts: accounts.filter(isOn), incomplete };
}

async function runInContext(
  { method, args }: ToolCall,
  context: ChannelToolContext,
): Promise<unknown> {
  const { cloud, request } = context;
  if (method === 'public_search') {
    if (!cloud) throw new Error('海外检索通道不可用');
    return cloud('public-search', searchPayload(args));
  }
  if (cloud && (method === 'matrix_accounts' || method === 'matrix_operation')) {
    return runMatrixAgentTool((payload) => cloud('matrix', payload), method, args);
  }
  const { accounts, incomplete } = await listAccounts(context);
  if (method === 'list_accounts') return { accounts, incomplete };
  if (method === 'list_local_wechat_accounts') {
    const isOwn = ({ key }: (typeof accounts)[number]) => key.startsWith('wechat:manual:');
    return { accounts: accounts.filter(isOwn) };
  }
  const chosen = accounts.find(({ key }) => key === args['account_key']);
  if (chosen?.state !== 'connected') {
    throw new Error('请选择 app_accounts 返回且仍处于连接状态的账号。');
  }
  return runAccountTool(request, chosen, method, args);
}

async function runTool(call: ToolCall): Promise<unknown> {
  const { method, args, revision, gaveUp } = call;
  if (method === 'search_proxy') {
    const proxy = await findSearchProxy(args['host']);
    if (revision !== accountRevision()) throw new Error(ACCOUNT_CHANGED);
    return proxy;
  }
  if (method.startsWith('office_')) {
    return runOfficeAgentTool({ ...ownerContext(revision), method, args, gaveUp });
  }
  return withContext(call, async (context) => {
    const answer = await runInContext(call, context);
    context.assertActive();
    return answer;
  });
}

const ACCOUNT_CHANGED = 'Orvane 账号已变化，请重新开启渠道工具会话。';

/** Answers what agent servers ask over the channels bridge, and remembers who registered. */
export function serveChannelsBridge(): (
  request: unknown,
  gaveUp?: AbortSignal,
) => Promise<unknown> {
  const clients = new ClientRegistry();
  return async (request, gaveUp = new AbortController().signal) => {
    const { client, method, args } = recordOf(request);
    if (!isClientId(client)) throw new Error('渠道工具会话无效。');
    const revision = accountRevision();
    if (method === 'register') {
      clients.register(client, revision);
      return { result: { ready: true } };
    }
    if (!clients.isBound(client, revision)) throw new Error(ACCOUNT_CHANGED);
    return {
      result: await runTool({ method: String(method), args: recordOf(args), revision, gaveUp }),
    };
  };
}
