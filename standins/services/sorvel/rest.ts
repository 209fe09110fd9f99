import type { ServiceReply, ServiceRequest } from '../contract.ts';
import { type Fields, Refusal, type SorvelAccount } from './account.ts';
import { sorvelTools } from './tools.ts';

export const REST_PATH = '/api/v1/external-agent';

interface Call {
  /** What the path names. */
  parts: readonly string[];
  query: Fields;
  body: Fields;
  account: SorvelAccount;
}

const ask = (tool: string, args: Fields, account: SorvelAccount) =>
  sorvelTools[tool]?.run(args, account);

const routes: readonly [pattern: RegExp, run: (call: Call) => unknown][] = [
  [/^GET \/account$/, ({ account }) => ask('account', {}, account)],
  [/^GET \/projects$/, ({ query, account }) => ask('projects', { params: query }, account)],
  [/^GET \/models$/, ({ account }) => account.models],
  [/^GET \/prices$/, ({ query, account }) => account.quote(query)],
  [/^GET \/tasks\/(?:image|video)\/(.+)$/, ({ parts, account }) => account.readTask(parts[0])],
  [/^POST \/projects$/, ({ body, account }) => account.addProject(body)],
  [
    /^POST \/generate\/(image|video)$/,
    ({ parts, body, account }) => account.generate(parts[0] === 'video' ? 'video' : 'image', body),
  ],
];

/** The older interface of the main site. */
export function answerRest(
  { method, path, query, body }: ServiceRequest,
  account: SorvelAccount,
): ServiceReply {
  const asked = `${method} ${path.slice(REST_PATH.length)}`;
  for (const [pattern, run] of routes) {
    const [, ...parts] = pattern.exec(asked) ?? [];
    if (!pattern.test(asked)) continue;
    const fields: Fields = method === 'POST' ? JSON.parse(body.toString()) : {};
    if (method === 'POST') account.submissions.push({ tool: asked, args: fields });
    try {
      const call = { parts, query: Object.fromEntries(query), body: fields, account };
      return { body: { success: true, code: 0, data: run(call) } };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return { body: { success: false, code: error.code, message: error.message } };
    }
  }
  return { status: 404, body: { success: false, code: 404 } };
}
