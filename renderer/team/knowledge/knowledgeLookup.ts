/*
 * Decides whether a message or a member's task may be looked up in knowledge bases, searches them,
 * and turns the outcome into a record with a status line and references. `lookupRole` does the
 * work: it forms the query, checks account, binding and tool access, asks the user where needed,
 * and searches its sources side by side. Because account, choice and permission can change during
 * each wait, it checks them again before queries go out and before hits are handed back.
 * `lookupMember` uses the same path for one bound project, but turns its failures into a record.
 */
import type { RequestPermissionRequest } from '@agentclientprotocol/sdk';
import { cutText } from '../../../shared/cutText.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { getAcpClient } from '../../agent/connection/acpConnection.ts';
import {
  acpChatSessionActions,
  acpChatSessionStore,
} from '../../agent/conversation/chatSessionStore.ts';
import { verifyComposerAccess } from '../../agent/decisions/accessMode.ts';
import { isAsk } from '../../agent/decisions/askOnly.ts';
import { handlePermissionRequest } from '../../agent/decisions/permissions.ts';
import { listTools } from '../../agent/extensions/tools.ts';
import { expertTeams, type TeamMember } from '../expertTeams.ts';
import { parseFileSections, splitChoices } from '../messageSections.ts';
import { hiredTeamMembers, roleEnterpriseProject } from '../teamRoster.ts';
import { assertTeamScope, scopedWorkbenchRequest, type TeamScope } from '../teamScope.ts';
import { listKnowledgeBases } from './knowledgeBases.ts';
import { type KnowledgeBaseRef, knowledgeBindingsEqual } from './knowledgeBindings.ts';
import type {
  KnowledgeLookupRecord,
  KnowledgeReference,
  KnowledgeRequest,
} from './knowledgeRequests.ts';

const LONGEST_QUERY = 500;
const HITS_PER_SOURCE = 3;
const MOST_KEYWORDS = 4;

/** What an expert's question is searched for by, so that its other words stay on this computer. */
const keywords =
  'Sorvel Orvane 公众号 小红书 抖音 卖点 产品 视频 短剧 分镜 剧本 选题 拍摄 剪辑 营销 推广 内容 运营 品牌 文案 广告 设计 财务 预算 报表 对账 行政 招聘 培训 销售 客服 质检'.split(
    ' ',
  );

/**
 * Matches only when refusal, verb and 知识库 follow each other directly, with at most one of 企业, 公共
 * or 任何 between: 不要检索企业知识库 and 别查知识库 match, 不要再查知识库 does not.
 */
const LOOKUP_UNWANTED =
  /(?:不要|不用|不必|不|别|禁止)(?:检索|查阅|查|读取|使用)(?:企业|公共|任何)?知识库/;

/** `review`: the user is asked first. */
type KnowledgeToolAccess = 'disabled' | 'review' | 'full';

/** A lookup for the task of a team's member. */
interface HandOver {
  /** The member still draws on the project. */
  readonly isBound: () => boolean;
  /** Aborts when another window has answered, or the turn was stopped. */
  readonly signal: AbortSignal;
}

interface KnowledgeSource {
  readonly name: string;
  /** Stands in place of an outcome when the place is gone. */
  readonly isGone?: boolean;
  /**
   * Is a function so that nothing goes out until `lookupRole` has made its last check.
   */
  readonly search: () => Promise<KnowledgeReference[]>;
}

/** The message as typed. */
const plainTextOf = (text: string): string => parseFileSections(splitChoices(text).body).body;

/**
 * Takes the first four keywords in list order that occur anywhere in the text. Without a role the
 * result is empty, which ends the lookup; without a match, department and role name stand in, such
 * as 销售 and the lead's name.
 */
function extractKnowledgeKeywords(text: string, role: TeamMember | undefined): string {
  if (!role) return '';
  const found = keywords.filter((word) => text.includes(word)).slice(0, MOST_KEYWORDS);
  return found.join(' ') || `${role.department.replace(/团队$/, '')} ${role.name}`;
}

async function knowledgeToolAccess(sessionId: string): Promise<KnowledgeToolAccess> {
  if (isAsk(sessionId)) return 'disabled';
  // A list that cannot be fetched counts as no tool, so a failure closes access and does not open
  // it.
  const tools = await listTools(sessionId, 'orvane-knowledge').catch(() => []);
  const tool = tools.find(({ name }) => /^(?:orvane[-_]knowledge__)?search$/.test(name));
  if (!tool || tool.permission === 'never_allow') return 'disabled';
  const mode = acpChatSessionStore.getSnapshot(sessionId)?.session?.nimbrel_mode;
  // Full access needs both the `auto` mode and a tool that does not insist on asking. In `approve`
  // mode even `always_allow` leads to a question.
  return mode === 'auto' && tool.permission !== 'ask_before' ? 'full' : 'review';
}

async function askKnowledgePermission(
  sessionId: string,
  query: string,
  title: string,
  unwanted?: AbortSignal,
): Promise<boolean> {
  // A new id for each question lets the cancel below hit this card alone.
  const toolCallId = `role-knowledge-${crypto.randomUUID()}`;
  const text = `${title}，将相关片段提供给本轮模型。检索词为“${query}”。`;
  const request: RequestPermissionRequest = {
    sessionId,
    toolCall: {
      toolCallId,
      title,
      kind: 'search',
      rawInput: { query },
      content: [{ type: 'content', content: { type: 'text', text } }],
    },
    options: [
      { kind: 'allow_once', optionId: 'allow', name: '允许本次' },
      { kind: 'reject_once', optionId: 'skip', name: '跳过' },
    ],
  };
  // The conversation is loaded again over a new connection, without the question.
  const { connection } = await getAcpClient();
  // The question ends with the connection or, for a member's task, with its signal, so the lookup
  // does not wait for a card that nobody can answer any more.
  const signals = [connection.signal, ...(unwanted ? [unwanted] : [])];
  const { outcome } = await handlePermissionRequest(request, AbortSignal.any(signals));
  // Takes the card away however the question ended, also after an abort.
  acpChatSessionActions.cancelPermissionRequest(sessionId, toolCallId);
  // Skipping and an aborted question both count as a refusal.
  return outcome.outcome === 'selected' && outcome.optionId === 'allow';
}

const isFilledText = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '';

/**
 * An answer that is no list throws and is reported as failed, while an empty list is a miss. Blank
 * hits go before the limit counts; a missing title becomes the label, and a missing source or
 * position is left out, as in `示例科技 / 产品 · 手册 · 片段 1`.
 */
function normalizeKnowledgeHits(hits: unknown, label: string): KnowledgeReference[] {
  if (!Array.isArray(hits)) throw new Error('知识库响应格式异常');
  return hits
    .filter((hit) => isFilledText(hit?.text))
    .slice(0, HITS_PER_SOURCE)
    .map(({ title, source, position, text }) => ({
      title: isFilledText(title) ? cutText(title, 160) : label,
      source: [
        label,
        isFilledText(source) && cutText(source, 240),
        Number.isInteger(position) && `片段 ${position}`,
      ]
        .filter(Boolean)
        .join(' · '),
      text: cutText(text, 1_200),
    }));
}

async function searchProject(
  scope: TeamScope,
  projectId: string,
  query: string,
  label: string,
): Promise<KnowledgeReference[]> {
  const parameters = { projectId, query };
  const answer = await scopedWorkbenchRequest(scope, 'enterprise', 'search', parameters);
  return normalizeKnowledgeHits((answer as { hits?: unknown } | null)?.hits, label);
}

async function connectedSources(
  scope: TeamScope,
  bases: readonly KnowledgeBaseRef[],
  query: string,
): Promise<KnowledgeSource[]> {
  // Undefined means that the list could not be read, which differs from a list that lacks a base:
  // only the latter makes a base gone.
  const known = await listKnowledgeBases(scope).catch(() => undefined);
  // Keeps a message to six hits in all: two bases give up to three each, three bases up to two
  // each.
  const share = bases.length > 2 ? 2 : HITS_PER_SOURCE;
  return bases.map((base) => {
    // Without the list each base is still asked, and tells its own failure.
    const name = (known ? known.find(({ id }) => id === base.id) : base)?.name;
    // The listed name wins over the stored one, so a renamed project shows its present name.
    return {
      name: name ?? base.name,
      isGone: name === undefined,
      search: async () =>
        name === undefined
          ? []
          : (await searchProject(scope, base.id, query, name)).slice(0, share),
    };
  });
}

function roleSources(scope: TeamScope, project: string, query: string): KnowledgeSource[] {
  const common: KnowledgeSource = {
    name: '公共库',
    search: async () =>
      normalizeKnowledgeHits(await desktopBridge.orvaneKnowledgeSearch(query), '公共库'),
  };
  if (!project) return [common];
  const name = '企业项目';
  const search = async () => {
    // Checked inside the search, so that a missing project fails as this one source and the public
    // base still counts.
    const isKnown = (await listKnowledgeBases(scope)).some(({ id }) => id === project);
    if (!isKnown) throw new Error('企业项目不可用');
    return searchProject(scope, project, query, name);
  };
  return [common, { name, search }];
}

function describeOutcome(
  { name, isGone }: KnowledgeSource,
  outcome: PromiseSettledResult<KnowledgeReference[]>,
): string {
  // Has to come first: a base that is gone resolves to an empty list and would otherwise read as a
  // miss.
  if (isGone) return '知识库已失效';
  if (outcome.status === 'rejected') return `${name}检索失败`;
  return outcome.value.length > 0 ? `${name} ${outcome.value.length} 条` : `${name}未命中`;
}

/** The lead of a team hands its members their tasks, and what their projects hold with them. */
function describeUnbound(scope: TeamScope, role: TeamMember | undefined): string {
  // Only a lead matches; for other roles, or none, the status just says that no project is bound.
  const team = expertTeams.find(({ members: [lead] }) => lead.id === role?.id);
  const bound = team
    ? hiredTeamMembers(scope, team.id).filter((member) => roleEnterpriseProject(scope, member))
    : [];
  if (bound.length === 0) return '未绑定企业项目';
  return `${bound.map(({ name }) => name).join('、')}的企业项目在分派任务时检索`;
}

const endedWith = (status: string): KnowledgeLookupRecord => ({ status, refs: [] });

/**
 * Searches the knowledge bases that a message is connected to, else the public one and that of the
 * role who answers. Fails when the message must not be sent: the account or its access has changed.
 */
export async function lookupRole(
  sessionId: string,
  text: string,
  request: KnowledgeRequest,
  isCurrent: () => boolean,
  handOver?: HandOver,
): Promise<KnowledgeLookupRecord> {
  const { scope, role, connected: bases = [] } = request;
  const isConnected = bases.length > 0;
  const plain = plainTextOf(text);
  // Connected bases get the message itself, up to 500 characters, while a role's search sends
  // keywords alone.
  const query = isConnected
    ? cutText(plain.trim(), LONGEST_QUERY)
    : extractKnowledgeKeywords(plain, role);
  if (!query) return endedWith('没有可检索的问题');
  if (LOOKUP_UNWANTED.test(plain)) return endedWith('按要求跳过');

  // Reads the profile anew at each call and throws when it no longer fits the scope, which keeps
  // the message from being sent.
  const assertScope = async () => assertTeamScope(await desktopBridge.orvaneGetProfile(), scope);
  await verifyComposerAccess(sessionId);
  await assertScope();
  const project = isConnected ? '' : roleEnterpriseProject(scope, role);
  // A member's project is not stored as the chat's choice, so comparing it with the stored
  // bindings would fail; the hand-over brings its own test.
  const isBound = () => {
    if (handOver) return handOver.isBound();
    return isConnected
      ? knowledgeBindingsEqual(request, bases)
      : roleEnterpriseProject(scope, role) === project;
  };
  if (!isBound()) return endedWith('项目绑定已变更');

  const access = await knowledgeToolAccess(sessionId);
  if (!isCurrent() || access === 'disabled') return endedWith('知识中心未启用或无权限');
  if (access === 'review') {
    const title = isConnected
      ? `检索企业知识库 · ${bases.map(({ name }) => name).join('、')}`
      : `检索岗位公共知识库${project && '和已绑定的企业项目'}`;
    const isAllowed = await askKnowledgePermission(sessionId, query, title, handOver?.signal);
    if (!isAllowed) return endedWith('本次未授权');
    // The card may have been open for long, so account and access are checked again before the
    // answer is used.
    await assertScope();
    if (!isCurrent() || (await knowledgeToolAccess(sessionId)) === 'disabled') {
      return endedWith('检索已取消');
    }
  }
  if (!isCurrent() || !isBound()) return endedWith('项目绑定已变更');

  const sources = isConnected
    ? await connectedSources(scope, bases, query)
    : roleSources(scope, project, query);
  // Listing the projects took time; this is the last point at which the query can still be held
  // back.
  if (!isCurrent() || !isBound()) return endedWith('检索已取消');
  // One failed source does not lose the hits of the others, and the outcomes keep the order of
  // `sources`, on which the status parts below rely.
  const outcomes = await Promise.allSettled(sources.map(({ search }) => search()));
  const accessNow = await knowledgeToolAccess(sessionId);
  await assertScope();
  // Going from full access to asking first counts as withdrawn, since the user never agreed to
  // this search. A lookup that was allowed by hand ends only when the tool is disabled.
  const isRevoked = accessNow === 'disabled' || (access === 'full' && accessNow !== 'full');
  if (!isCurrent() || !isBound() || isRevoked) return endedWith('检索已取消');

  const parts = sources.map((source, index) => describeOutcome(source, outcomes[index]!));
  if (!isConnected && !project) parts.push(describeUnbound(scope, role));
  const refs = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? outcome.value : []));
  return { status: parts.join(' · '), query, refs };
}

/** Nothing for a member without an enterprise project; the task goes its way in any case. */
export async function lookupMember(
  sessionId: string,
  task: string,
  scope: TeamScope,
  role: TeamMember,
  signal: AbortSignal,
): Promise<{ project: KnowledgeBaseRef; record: KnowledgeLookupRecord } | undefined> {
  const id = roleEnterpriseProject(scope, role);
  if (!id) return undefined;
  const known = await listKnowledgeBases(scope).catch(() => []);
  // When the list fails or lacks the project, a general name stands in and the lookup still runs,
  // so the record tells what went wrong.
  const project = known.find((base) => base.id === id) ?? { id, name: '企业项目' };
  // Passing the project as connected makes the whole task the query, not its keywords.
  const request = { scope, connected: [project] };
  const isCurrent = () => !signal.aborted;
  const isBound = () => roleEnterpriseProject(scope, role) === id;
  const handOver = { isBound, signal };
  // A changed account makes `lookupRole` throw; here that becomes a failed record, so the task can
  // still be handed over.
  const record = await lookupRole(sessionId, task, request, isCurrent, handOver).catch(() =>
    endedWith(`${project.name}检索失败`),
  );
  return { project, record };
}
