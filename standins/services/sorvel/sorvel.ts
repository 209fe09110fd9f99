import type { Double, ServiceReply, ServiceRequest } from '../contract.ts';
import { type Fields, Refusal, SorvelAccount } from './account.ts';
import { answerRest } from './rest.ts';
import { type SorvelTool, sorvelTools } from './tools.ts';

const MCP_PATH = '/api/v1/external-agent/mcp';
const PAGE_SIZE = 12;

interface Site {
  origin: string;
  /** Further names at which the same service answers. */
  aliases?: readonly string[];
  title: string;
  key: string;
  /** Which of the connector's choices leads here. */
  guide: string;
}

const mainSite: Site = {
  origin: 'https://sorvel.invalid',
  aliases: ['https://api.sorvel.invalid'],
  title: 'Sorvel',
  key: 'sorvel-demo-key-0001',
  guide: 'Sorvel主站',
};

/** A partner's site: it has its own keys and name. */
export const sorvelProxySite: Site = {
  origin: 'https://studio.sorvel-partner.example',
  title: '光影工坊',
  key: 'partner-demo-key-0001',
  guide: '授权代理站 https://studio.sorvel-partner.example',
};

export interface SorvelDouble extends Double {
  key: string;
  account: SorvelAccount;
}

function describeTool([suffix, { description, reads, takes = [] }]: [string, SorvelTool]) {
  return {
    name: `sorvel_${suffix}`,
    description,
    inputSchema: {
      type: 'object',
      properties: Object.fromEntries(takes.map((name) => [name, {}])),
    },
    annotations: { readOnlyHint: reads === true },
  };
}

const listed = Object.entries(sorvelTools).map(describeTool);

function callTool({ name, arguments: args }: Fields, account: SorvelAccount): Fields {
  const tool = sorvelTools[String(name).slice('sorvel_'.length)];
  const reply = (answer: Fields, isError = false) => ({
    content: [{ type: 'text', text: JSON.stringify(answer) }],
    isError,
  });
  if (!tool) return reply({ success: false, code: 404 }, true);
  if (!tool.reads) account.submissions.push({ tool: String(name), args: args as Fields });
  try {
    return reply({ success: true, code: 0, data: tool.run((args ?? {}) as Fields, account) });
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return reply({ success: false, code: error.code, message: error.message });
  }
}

function answerRpc(
  { method, params }: { method: string; params: Fields },
  { title }: Site,
  account: SorvelAccount,
): Fields {
  if (method === 'initialize') {
    return {
      protocolVersion: '2025-06-18',
      capabilities: { tools: {} },
      serverInfo: { name: 'sorvel', title, version: '3.2.0' },
    };
  }
  if (method === 'tools/call') return callTool(params, account);
  const start = Number(params['cursor'] ?? 0);
  const next = start + PAGE_SIZE;
  return {
    tools: listed.slice(start, next),
    ...(next < listed.length && { nextCursor: String(next) }),
  };
}

/** Image and video generation: tools of the Model Context Protocol for one account. */
export function createSorvel(site: Site = mainSite): SorvelDouble {
  const { key, guide, ...names } = site;
  const account = new SorvelAccount(key);
  return {
    ...names,
    key,
    account,
    credentials: `Sorvel: ${guide} API Key ${key}`,
    answer(request: ServiceRequest): ServiceReply {
      if (request.headers['x-api-key'] !== key) return { status: 401, body: { code: 401 } };
      if (request.path !== MCP_PATH) return answerRest(request, account);
      const message = JSON.parse(request.body.toString());
      if (message.id === undefined) return { status: 202, body: '' };
      return {
        body: { jsonrpc: '2.0', id: message.id, result: answerRpc(message, site, account) },
      };
    },
  };
}
