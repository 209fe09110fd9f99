import { accountRevision } from '../cloud/accountSwitch.ts';
import { isRecord, type JsonRecord } from '../lib/checks.ts';
import { workForAccount } from './accountWork.ts';
import { ClientRegistry, isClientId } from './clientRegistry.ts';

/** Runs for the account that was signed in at `revision`, and fails once that is another. */
type ChannelMethod = (args: JsonRecord, revision: number) => Promise<unknown>;

const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

/** The service gets one kind of question, and nothing else that the agent has sent along. */
function searchPayload({ policy, query, url, offset }: JsonRecord): JsonRecord {
  if (policy === true) return { policy };
  return typeof query === 'string' ? { query } : { url, offset };
}

async function publicSearch(args: JsonRecord, revision: number): Promise<unknown> {
  const accountKey = args['account_key'];
  // Calls for such an account stay on this computer.
  if (typeof accountKey === 'string' && accountKey.startsWith('wechat:manual:')) {
    throw new Error('海外检索通道不可用');
  }
  return workForAccount(revision, ({ request }) =>
    request('cloud', 'public-search', searchPayload(args)),
  );
}

const methods = new Map<unknown, ChannelMethod>([['public_search', publicSearch]]);

/** Answers what agent servers ask over the channels bridge, and remembers who registered. */
export function serveChannelsBridge(): (request: unknown) => Promise<unknown> {
  const clients = new ClientRegistry();
  return async (request) => {
    const { client, method, args } = recordOf(request);
    if (!isClientId(client)) throw new Error('渠道工具会话无效。');
    const revision = accountRevision();
    if (method === 'register') {
      clients.register(client, revision);
      return { result: { ready: true } };
    }
    if (!clients.isBound(client, revision)) {
      throw new Error('Orvane 账号已变化，请重新开启渠道工具会话。');
    }
    const run = methods.get(method);
    if (!run) throw new Error('此工具暂不可用。');
    return { result: await run(recordOf(args), revision) };
  };
}
