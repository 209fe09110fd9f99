/*
 * Builds the fixed list of teams and the Chinese prompt texts that give a model the role of one
 * expert or of a team's lead. `createTeam` fills the list once, when the module loads; the
 * functions after it only join strings and keep no state. Picking an expert goes through
 * `buildExpertSelection`, which adds the evidence rules to the older instruction, while picking a
 * team goes through `buildTeamPrompt`, which adds the roster and the rules for delegating. Both
 * paths meet in `filmRoleMethod`, which reads the role back out of the member's id.
 */
import { type ExpertRoleKey, expertRoles, filmCrewRoles } from '../../shared/expertRoles.ts';
import { filmRoles } from '../../shared/filmRoles.ts';

export interface TeamMember {
  /** The team's id, a hyphen and the role. */
  readonly id: string;
  /** `director` for every team's lead. */
  readonly role: string;
  /** The team's name. */
  readonly department: string;
  readonly name: string;
  readonly expertise: string;
}

export interface ExpertTeam {
  readonly id: string;
  readonly name: string;
  readonly summary: string;
  /** The lead comes first. */
  readonly members: readonly [TeamMember, ...TeamMember[]];
}

/** What picking an expert gives the composer. */
export interface ExpertSelection {
  readonly id: string;
  readonly title: string;
  readonly expert: TeamMember;
  readonly instruction: string;
}

/**
 * The lead's expertise is the team's summary; the executors take name and workflow from
 * `expertRoles`. The id `sales` with `['sales', 'analyst']` gives the members `sales-director`,
 * `sales-sales` and `sales-analyst`.
 */
function createTeam(
  id: string,
  name: string,
  lead: string,
  summary: string,
  executors: readonly ExpertRoleKey[],
): ExpertTeam {
  return {
    id,
    name,
    summary,
    members: [
      { id: `${id}-director`, role: 'director', department: name, name: lead, expertise: summary },
      ...executors.map((role) => ({
        id: `${id}-${role}`,
        role,
        department: name,
        name: expertRoles[role].name,
        expertise: expertRoles[role].workflow,
      })),
    ],
  };
}

/**
 * Stored directories name hired members and their projects by the ids made here, so a renamed team
 * or role loses them. The film lead is built from `filmCrewRoles.director`, and `slice(1)` leaves
 * the first film role out of its executors.
 */
export const expertTeams: readonly ExpertTeam[] = [
  createTeam(
    'marketing',
    '市场营销团队',
    '创意总监',
    '制定营销策略，统筹小红书、公众号和抖音的内容与视觉。',
    ['xiaohongshu', 'wechat', 'douyin', 'design', 'video'],
  ),
  createTeam(
    'film',
    '影视创作团队',
    filmCrewRoles.director.name,
    filmCrewRoles.director.workflow,
    filmRoles.slice(1),
  ),
  createTeam('finance', '财务团队', '财务总监', '分析财务报表和预算差异，组织对账与异常复核。', [
    'finance',
    'accounting',
  ]),
  createTeam('admin', '内部管理团队', '行政总监', '协调内部流程、人员招聘和入职培训。', [
    'operations',
    'hr',
  ]),
  createTeam('sales', '销售团队', '销售总监', '从线索到成交，分配客户跟进与销售分析任务。', [
    'sales',
    'analyst',
  ]),
  createTeam('service', '客服团队', '客服总监', '安排咨询答复、服务质检与投诉升级。', [
    'support',
    'quality',
  ]),
];

/**
 * Has to stay equal to the film team's id and the hyphen that `createTeam` puts after it.
 */
const FILM_PREFIX = 'film-';

const EVIDENCE_RULES =
  '先读本轮及相关上文的附件正文。只有路径或需核对原文时，先用可用的文件工具读取，Office 文件用文档工具或本机解析，禁止根据文件名猜测。需要最新事实、市场案例或用户要求联网时，先用已启用的 search_web 或网页搜索工具核实，列出实际来源。仅搜索公开信息，勿将私有资料交给搜索引擎。遵守仅问答模式及工具审核权限，无法取证时说明缺少什么，不能宣称已读取或检索。';

/**
 * The 【岗位名】 that a task must begin with has the same form as the names that `rosterLine` writes.
 */
const DELEGATION_RULES =
  '简单问答、单点修改或明确要求独立答复时由负责人直接答复。结合前文判断追问，涉及多个岗位的策划、推广方案、内容制作（例如围绕已给资料追问“怎么做内容”）或明确要求协作时，必须先用 delegate 给相关成员分别派发任务，不能只写分工表。全员任务覆盖上述所有人。指定岗位只派给该岗。团队协作只在本机执行，不创建云端托管任务。instructions 必须以对应【岗位名】开头，包含职责、已核实的必要资料摘录、交付要求和版本。影视岗位用 drama_research 按对应岗位查方法。独立任务并行，依赖任务收到上游成果再交接。等成员返回后由负责人汇总，说明分工、依据、结论和待确认项。无委派工具或未返回成功时如实说明，严禁模拟成员汇报。名册不授予项目和账号权限。只引用已获授权的资料。付费、外发、上传、发布按用户授权范围与审核执行。';

/** The part of a team prompt by which a stored message is recognised as the team's. */
export function teamLeadLine(teamName: string, lead: Pick<TeamMember, 'name'>): string {
  return `本轮负责人为${teamName}的${lead.name}。你以负责人身份直接回答用户。`;
}

/** The name shown to people; texts for the agent use `name`. */
export function expertDisplayName(member: TeamMember): string {
  return member.id === 'marketing-wechat' ? '微信公众号运营专家' : member.name;
}

export function filmRoleMethod(memberId: string): string {
  if (!memberId.startsWith(FILM_PREFIX)) return '';
  const role = memberId.slice(FILM_PREFIX.length);
  // A Map of the own entries takes any string as a key and finds nothing inherited.
  // `film-director` is looked up as `director`; an unknown role gives an empty text.
  const method = new Map(Object.entries(filmCrewRoles)).get(role)?.method;
  if (!method) return '';
  return `${method} 制作前用 drama_research 查询影视知识库，role 填 ${role}，query 填具体创作问题。沿用项目设定与集场镜编号，用 drama_check 核对连戏、时长和字幕。`;
}

export function buildExpertSelection(member: TeamMember): ExpertSelection {
  return {
    id: member.id,
    title: expertDisplayName(member),
    expert: member,
    instruction: `${olderExpertInstruction(member)}${EVIDENCE_RULES}`,
  };
}

/** The instruction as messages carried it before the evidence rules were added. */
export function olderExpertInstruction(member: TeamMember): string {
  // `buildExpertSelection` starts with this same text, so a changed word here alters new
  // instructions as well as the form of the older ones.
  const role = `【专家 · ${member.name}】请按该岗位的工作流程协助我。${member.expertise}`;
  const sources =
    '如任务需要参考资料，请先检索当前会话可用且已授权的知识库，并在报告里列出实际查到的来源。';
  return `${role}${filmRoleMethod(member.id)}\n${sources}`;
}

export interface TeamChoice {
  readonly name: string;
  readonly lead: TeamMember;
  /** The executors that may be given work. */
  readonly members: readonly TeamMember[];
}

/**
 * Without a team the prompt is empty. `askOnly` leaves out the evidence rules, the film method and
 * delegation, but the roster stays; a team without executors may not delegate either.
 */
export function buildTeamPrompt(team: TeamChoice | undefined, askOnly: boolean): string {
  if (!team) return '';
  const { name, lead, members } = team;
  return [
    `${teamLeadLine(name, lead)}本段角色要求仅对本轮生效，后续轮次以新选择为准。${lead.expertise}`,
    askOnly ? '仅问答，不调用工具、不分派任务。' : EVIDENCE_RULES + filmRoleMethod(lead.id),
    `本次可合作的执行者共 ${members.length} 位。`,
    ...members.map(rosterLine),
    !askOnly && members.length > 0 ? DELEGATION_RULES : '不派发子任务。',
  ].join('\n');
}

function rosterLine({ id, name, expertise, role }: TeamMember): string {
  return `【${name}】${expertise}${id.startsWith(FILM_PREFIX) ? ` 影视库岗位 ${role}` : ''}`;
}
