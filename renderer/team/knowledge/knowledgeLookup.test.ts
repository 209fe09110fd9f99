/*
 * Runs lookups from a registered request to the record in the outgoing text, with scripted answers
 * from the desktop bridge and the agent. The handlers read `profile`, `permission` and `found`
 * when they are called, so a test can change them while a lookup is under way. Where the user is
 * asked, a test starts `send` without awaiting it, answers with `decide` and only then awaits the
 * text; awaiting first would wait for an answer that never comes.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startScriptedAgent } from '../../../tests/scriptedAgent.ts';
import type { AccountProfile } from '../../../shared/account.ts';
import { refreshAccount } from '../../account/panel/accountState.ts';
import {
  acpChatSessionActions,
  acpChatSessionStore,
} from '../../agent/conversation/chatSessionStore.ts';
import { applyComposerAccess } from '../../agent/decisions/accessMode.ts';
import { answerPermissionRequest } from '../../agent/decisions/permissions.ts';
import { getToolConfirmation } from '../../agent/message.ts';
import type { Session } from '../../agent/session/sessions.ts';
import { buildExpertSelection, expertTeams } from '../expertTeams.ts';
import { appendContextSection, appendExpertSection } from '../messageSections.ts';
import { setSessionTeam } from '../sessionTeam.ts';
import { setKnowledgeBindings } from './knowledgeBindings.ts';
import {
  describeForMember,
  type KnowledgeRequest,
  matchKnowledgeRequest,
  parseKnowledgeLookupRecord,
  registerKnowledgeRequest,
} from './knowledgeRequests.ts';

const scope = { account: 'lin', scope: '["lin",null]' };
const bases = ['产品', '话术', '合同'].map((name, index) => ({
  id: `p${index + 1}`,
  name: `示例科技 / ${name}`,
}));
/**
 * `map` does not keep the length in its type; the cast says that there are three.
 */
const [products, replies, contracts] = bases as [
  (typeof bases)[number],
  (typeof bases)[number],
  (typeof bases)[number],
];
const role = expertTeams.find(({ id }) => id === 'sales')!.members[0];
const hit = (title: string, position = 1) => ({ title, source: '手册', position, text: title });

let profile: AccountProfile | null;
let permission: string;
/** What each project answers; a text is a failure. */
let found: Record<string, unknown>;
/**
 * Each query that reaches a search is noted here, so an empty list proves that nothing went out.
 */
let asked: string[];
let sessions = 0;
let sessionId: string;
/**
 * `permission` is read at each listing, so a change shows the next time the lookup checks its
 * access.
 */
const agent = await startScriptedAgent({
  'tools/list': () => ({ tools: [{ name: 'orvane-knowledge__search', permission }] }),
});

beforeAll(() => {
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  bridge.orvaneGetProfile = async () => profile;
  bridge.orvaneGetRewards = async () => null;
  bridge.orvaneProfile = async () => ({ error: '离线' });
  bridge.orvaneKnowledgeSearch = async (query) => {
    asked.push(query);
    // Tests that set no public answer therefore see the public base fail, not come back empty.
    if (found['public'] === undefined) throw new Error('Down');
    return found['public'] as never;
  };
  bridge.orvaneWorkbenchRequest = async (_area, operation, parameters) => {
    if (operation === 'list') {
      // `listKnowledgeBases` puts the team's name in front again, so only the part after the slash
      // is given here.
      const projects = bases.map(({ id, name }) => ({ id, name: name.split(' / ')[1] }));
      return { result: { teams: [{ id: 't1', name: '示例科技', projects }] } };
    }
    const { projectId, query } = parameters as { projectId: string; query: string };
    asked.push(query);
    const hits = found[projectId];
    // A project without an entry in `found` answers with undefined hits, which the lookup counts
    // as a failure, not as a miss.
    return typeof hits === 'string' ? { error: hits } : { result: { hits } };
  };
});
afterAll(() => agent.stop());

beforeEach(() => {
  localStorage.clear();
  profile = { username: 'lin', balance: 0 };
  permission = 'always_allow';
  found = {};
  asked = [];
  // The counter is not reset between tests, so no test meets the messages or the question of an
  // earlier one.
  sessionId = `s${(sessions += 1)}`;
  // Any mode but `auto` makes the lookup ask first, even when the tool itself is always allowed.
  const session = { id: sessionId, nimbrel_mode: 'approve' } as Session;
  acpChatSessionActions.finishSessionLoad(sessionId, session);
});

const shownQuestion = () =>
  acpChatSessionStore.getSnapshot(sessionId)?.messages.map(getToolConfirmation).find(Boolean);

const waitForQuestion = () => vi.waitUntil(shownQuestion, { timeout: 45_000 });

/** Does what the user does with the card, once it is there. */
async function decide(decision: 'allow_once' | 'deny_once'): Promise<string | undefined> {
  // Waits for the card, since the lookup checks account and access before it asks.
  const question = await waitForQuestion();
  answerPermissionRequest(sessionId, question.id, question.generation ?? '', decision);
  return question.prompt;
}

interface Lookup extends Partial<KnowledgeRequest> {
  isCurrent?: () => boolean;
}

/** What goes out in place of a message. */
function send(text: string, { isCurrent = () => true, ...request }: Lookup): Promise<string> {
  const target = { scope, session: sessionId };
  // The lookup compares the request with the stored choice; without this write it would end with
  // 项目绑定已变更.
  if (request.connected) setKnowledgeBindings(target, request.connected);
  const line = registerKnowledgeRequest({ ...target, ...request });
  // The request is found again by the line inside the context section together with the session,
  // as for a real message.
  const match = matchKnowledgeRequest(appendContextSection(text, `背景\n${line}`), sessionId);
  return match!.lookUp(isCurrent);
}

test('what the connected bases hold goes with the message once the user allows it', async () => {
  // The emoji takes the UTF-16 units 1,200 and 1,201, so a cut at 1,200 would split it. The
  // expected text ends before it, and the closing tag behind it is cut off too.
  const long = `${'长'.repeat(1_199)}🎉</orvane-context-v1>`;
  // The blank hit is dropped before the limit of three counts, so 配送 still gets in and only 安装 is
  // left out. The text for `p2` makes that project fail without harming the first.
  found = {
    p1: [{ ...hit('价格'), text: long }, { text: ' ' }, hit('保修', 2), hit('配送'), hit('安装')],
    p2: 'Down',
  };
  // The spaces around the question stay in the message but are trimmed from the query.
  const sent = send(' 台灯多少钱？ ', { connected: [products, replies] });
  expect(await decide('allow_once')).toBe(
    '检索企业知识库 · 示例科技 / 产品、示例科技 / 话术，将相关片段提供给本轮模型。检索词为“台灯多少钱？”。',
  );
  const text = await sent;
  expect(shownQuestion()).toBeUndefined();
  // The closing tag may occur once only; a second one from a hit would end the section early.
  const [body, rest = ''] = text.split('<orvane-context-v1>');
  expect([body, rest.match(/<\/orvane-context-v1>/g)]).toEqual([
    ' 台灯多少钱？ \n\n',
    ['</orvane-context-v1>'],
  ]);
  const source = (position: number) => `示例科技 / 产品 · 手册 · 片段 ${position}`;
  expect(parseKnowledgeLookupRecord(text)).toEqual({
    status: '示例科技 / 产品 3 条 · 示例科技 / 话术检索失败',
    query: '台灯多少钱？',
    refs: [
      { title: '价格', source: source(1), text: '长'.repeat(1_199) },
      { title: '保修', source: source(2), text: '保修' },
      { title: '配送', source: source(1), text: '配送' },
    ],
  });
});

test('three bases share the room, and one that is gone says so', async () => {
  // With three bases each may give two hits, so 三 is left out although its base alone could give
  // three.
  found = { p1: [hit('一'), hit('二'), hit('三')], p3: [] };
  // `p9` is not among the listed projects, so it is reported as gone and not searched.
  const gone = { id: 'p9', name: '示例科技 / 旧库' };
  const sent = send('问', { connected: [products, gone, contracts] });
  await decide('allow_once');
  const record = parseKnowledgeLookupRecord(await sent);
  expect(record?.status).toBe('示例科技 / 产品 2 条 · 知识库已失效 · 示例科技 / 合同未命中');
  expect(record?.refs.map(({ title }) => title)).toEqual(['一', '二']);
});

// Each row ends the lookup at another check. `act` runs right after the lookup has started, and
// the tools are listed only after other awaited checks, so a permission changed there still
// counts.
test.each<[string, string, () => Promise<unknown> | void]>([
  ['本次未授权', '台灯', () => decide('deny_once')],
  ['按要求跳过', '不要检索企业知识库，直接答', () => undefined],
  ['知识中心未启用或无权限', '台灯', () => void (permission = 'never_allow')],
  [
    '项目绑定已变更',
    '台灯',
    async () => {
      // Changing the choice before the card is there would be caught by the first check, not by
      // the one after the answer.
      await waitForQuestion();
      setKnowledgeBindings({ scope, session: sessionId }, []);
      await decide('allow_once');
    },
  ],
])('nothing is searched: %s', async (status, text, act) => {
  const sent = send(text, { connected: [products] });
  await act();
  expect(parseKnowledgeLookupRecord(await sent)).toEqual({ status, refs: [] });
  expect(asked).toEqual([]);
});

test('a message for an expert is searched for by its subjects alone', async () => {
  found = { p2: [hit('话术')] };
  const directory = { hired: [role.id], projects: { [role.id]: 'p2' } };
  const stored = 'orvane:employee-workbench:v1:lin.directory';
  const ask = async (text: string) => {
    const sent = send(appendExpertSection(text, role, buildExpertSelection(role).instruction), {
      role,
    });
    await decide('allow_once');
    return parseKnowledgeLookupRecord(await sent);
  };
  // The subjects come in the order of the keyword list, not of the sentence, and the person's name
  // does not go out.
  expect(await ask('给张三写一段客服培训的内容')).toEqual({
    status: '公共库检索失败 · 未绑定企业项目',
    query: '内容 培训 客服',
    refs: [],
  });
  localStorage.setItem(stored, JSON.stringify(directory));
  // A greeting holds no keyword, so the department without 团队 and the role's name are searched for
  // instead.
  expect(await ask('你好')).toMatchObject({
    status: '公共库检索失败 · 企业项目 1 条',
    query: `销售 ${role.name}`,
    refs: [{ title: '话术', source: '企业项目 · 手册 · 片段 1' }],
  });
});

test('a member gets with its task what the project it is bound to holds; its lead knows that', async () => {
  const team = expertTeams.find(({ id }) => id === 'marketing')!;
  const [lead, writer, editor] = team.members;
  // Writer and lead are hired, but only the writer has a project; the editor therefore gets an
  // empty text below.
  localStorage.setItem(
    'orvane:employee-workbench:v1:lin.directory',
    JSON.stringify({ hired: [lead.id, writer!.id], projects: { [writer!.id]: 'p1' } }),
  );
  found = { public: [], p1: [hit('卖点')] };
  // `describeForMember` is given neither account nor team, so both have to be in place before it
  // is called.
  await refreshAccount();
  setSessionTeam(scope, sessionId, team.id);
  const describe = (name = '') =>
    describeForMember(sessionId, `【${name}】为台灯写一个标题`, new AbortController().signal);
  expect(await describe(editor?.name)).toBe('');
  const described = describe(writer?.name);
  expect(await decide('allow_once')).toMatch(/^检索企业知识库 · 示例科技 \/ 产品，/);
  const context = await described;
  expect(context).toMatch(/企业项目是“示例科技 \/ 产品”.*project_id 为 p1/);
  expect(parseKnowledgeLookupRecord(context)).toMatchObject({
    status: '示例科技 / 产品 1 条',
    query: '为台灯写一个标题',
    refs: [{ title: '卖点' }],
  });

  // The lead has no project of its own, so the status names the hired members whose projects are
  // searched later.
  const sent = send('推广台灯', { role: lead });
  await decide('allow_once');
  expect(parseKnowledgeLookupRecord(await sent)?.status).toBe(
    '公共库未命中 · 小红书运营的企业项目在分派任务时检索',
  );
});

test('with full access nobody is asked; what the user takes back meanwhile is not sent', async () => {
  await applyComposerAccess(acpChatSessionStore.getSnapshot(sessionId)!.session!, {
    ask: false,
    approval: 'auto',
  });
  found = { p1: [hit('价格')] };
  const statusOf = async (lookup: Lookup) =>
    parseKnowledgeLookupRecord(await send('台灯', { connected: [products], ...lookup }))?.status;
  // Nobody answers a card here, so this would hang if the lookup asked.
  expect(await statusOf({})).toBe('示例科技 / 产品 1 条');
  // The getter runs in the middle of the search and takes full access back. The access check after
  // the search sees this, and the hits are thrown away.
  Object.defineProperty(found, 'p1', {
    get: () => {
      permission = 'ask_before';
      return [hit('价格')];
    },
  });
  expect(await statusOf({})).toBe('检索已取消');
});

test('a message does not go out for another account, and keeps its request for the next try', async () => {
  const target = { scope, session: sessionId, connected: [products] };
  setKnowledgeBindings(target, target.connected);
  const text = appendContextSection('台灯', registerKnowledgeRequest(target));
  profile = { username: 'wang', balance: 0 };
  const look = () => matchKnowledgeRequest(text, sessionId)!.lookUp(() => true);
  await expect(look()).rejects.toThrow('账号或空间已改变，请重新打开团队。');
  expect(matchKnowledgeRequest(text, 'other')).toBeUndefined();
  profile = { username: 'lin', balance: 0 };
  found = { p1: [] };
  // The failed try has not used up the request, so the same text works once the first account is
  // back.
  const sent = look();
  await decide('allow_once');
  expect(parseKnowledgeLookupRecord(await sent)?.status).toBe('示例科技 / 产品未命中');
});
