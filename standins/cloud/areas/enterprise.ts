/*
 * Runs enterprises: their members, projects, documents and shared wallet. Actions mostly pass
 * through inTeam or inProject, which find the team, check the role and hand a Place to the code
 * that does the work. That code validates its input, changes the stored team in place and then
 * records the change in the team's history. Listing, founding an enterprise and choosing who pays
 * start from the account instead, as they need no role in a team. Billing decides whether an
 * account spends from its own purse or a team's wallet.
 */
import { randomUUID } from 'node:crypto';
import {
  type Area,
  type CloudRequest,
  type Data,
  Refusal,
  type Service,
  textOf,
} from '../contract.ts';
import { billingOf, billingRecord, chooseBilling } from '../enterprise/billing.ts';
import { seedEnterprise } from '../enterprise/seed.ts';
import {
  allTeams,
  checkRole,
  everyone,
  findTeam,
  newTeam,
  type Project,
  recordChange,
  type Role,
  roleIn,
  type StoredDocument,
  type Team,
  teamsOf,
  writers,
} from '../enterprise/teams.ts';
import { pieceCountOf, searchPieces } from '../knowledge/pieces.ts';
import { checkNewUsername } from '../profile/details.ts';
import { type Account, QUOTA_PER_POINT, toQuota } from '../state.ts';

const MAX_TEXT = 24_000;
const MOST_HITS = 6;
const owners: readonly Role[] = ['owner'];
/**
 * Accepts capitals as well; the transfer lowers the id first, so one id in two spellings is one
 * request.
 */
const isUuid = (text: string) => /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(text);

interface Place {
  team: Team;
  account: Account;
  data: Data;
}

function readName(data: Data): string {
  const name = textOf(data['name']).trim();
  if (!name || name.length > 80) throw new Refusal(400, '请填写名称，最多 80 个字符。');
  return name;
}

/**
 * The role of owner is filtered out, so nobody can be made an owner through member or staff.
 */
function readRole(data: Data): Role {
  const role = writers
    .concat('reader')
    .find((known) => known === data['role'] && known !== 'owner');
  if (!role) throw new Refusal(400, '成员权限无效。');
  return role;
}

/** Imports and edits have limits of their own for titles and sources. */
function readDocument(data: Data, [maxTitle, maxSource]: [number, number]) {
  // Both are trimmed before they are measured. A title is required, but the source may be empty.
  const [title, source] = [textOf(data['title']).trim(), textOf(data['source']).trim()];
  if (!title || title.length > maxTitle) {
    throw new Refusal(400, `请填写资料标题，最多 ${maxTitle} 个字符。`);
  }
  if (source.length > maxSource) throw new Refusal(400, `资料来源最多 ${maxSource} 个字符。`);
  return { title, source };
}

function readText(data: Data): string {
  const text = textOf(data['text']);
  // Trimming serves only this test; the text is stored with its outer spaces and line breaks.
  if (!text.trim()) throw new Refusal(400, '正文不能为空。');
  if (text.length > MAX_TEXT) throw new Refusal(413, '正文超过 24,000 字符，请删减或拆分后保存。');
  return text;
}

function findDocument({ documents }: Project, data: Data): StoredDocument {
  // Ids are made by randomUUID in lower case, so a client's capitals are lowered before comparing.
  const id = textOf(data['documentId']).toLowerCase();
  const document = documents.find((known) => known.id === id);
  if (!document) throw new Refusal(404, '这份资料不存在，可能已被删除。请刷新后重试。');
  return document;
}

export function enterpriseArea(service: Service): Area {
  const { state, now } = service;
  seedEnterprise(service);
  const nameOf = (accountId: number) => state.accountOfId(accountId)?.username;

  // The team is looked up before the role is checked: an outsider gets 404 and learns nothing of
  // the team, a member without the right gets 403. Actions that return nothing answer with an
  // empty object.
  const inTeam =
    (allowed: readonly Role[], act: (place: Place) => object | void) =>
    ({ account }: CloudRequest, data: Data) => {
      const team = findTeam(service, account, data['teamId']);
      checkRole(team, account, allowed);
      return act({ team, account, data }) ?? {};
    };

  // The client names only the project. Searching just the account's own teams makes a foreign
  // project look the same as a missing one.
  const inProject =
    (allowed: readonly Role[], act: (project: Project, place: Place) => object | void) =>
    ({ account }: CloudRequest, data: Data) => {
      const id = textOf(data['projectId']).toLowerCase();
      for (const team of teamsOf(service, account)) {
        const project = team.projects.find((known) => known.id === id);
        if (!project) continue;
        checkRole(team, account, allowed);
        return act(project, { team, account, data }) ?? {};
      }
      throw new Refusal(404, '找不到此企业项目或当前账号无权访问。');
    };

  // This hands out the stored record itself, with false as the start value; createStaff marks an
  // account by writing to it.
  const isStaff = (account: Account) => state.section('staff', { isStaff: false }, account);

  function teamRecord(team: Team, account: Account) {
    const { id, name, wallet, spent, members, projects, history } = team;
    const points = wallet.quota / QUOTA_PER_POINT;
    // The sum covers removed members too, because removal leaves their entry in spent. The
    // members' own figures can therefore add up to less than this total.
    const spentInAll = Object.values(spent).reduce((sum, quota) => sum + quota, 0);
    return {
      id,
      name,
      role: roleIn(team, account),
      projects: projects.map(({ documents, ...project }) => ({
        ...project,
        documents: documents.map((document) => ({
          id: document.id,
          title: document.title,
          source: document.source,
          chunks: pieceCountOf(document),
          uploadedBy: nameOf(document.uploadedBy),
          uploadedAt: document.uploadedAt,
        })),
      })),
      members: members.map(({ accountId, role }) => ({
        uid: String(accountId),
        username: nameOf(accountId),
        role,
        spent: (spent[accountId] ?? 0) / QUOTA_PER_POINT,
      })),
      wallet: {
        balance: points,
        available: points,
        spent: spentInAll / QUOTA_PER_POINT,
        active: billingOf(service, account).team === team,
      },
      history: history.map(({ accountId, action, at }) => ({
        actor: String(accountId),
        actorName: nameOf(accountId),
        action,
        at,
      })),
    };
  }

  function changeMember({ team, account, data }: Place) {
    const username = textOf(data['username']).trim();
    const changed = state.findAccount(username);
    // For an unknown username this compares with undefined and finds no member; the check on the
    // next line then refuses.
    const member = team.members.find(({ accountId }) => accountId === changed?.id);
    if (!changed) throw new Refusal(404, '没有这个 Orvane 账号，请核对账号名。');
    // Stands before the role is read, so an owner can be neither removed nor given another role.
    if (member?.role === 'owner') throw new Refusal(403, '企业管理员不能被降级或移出。');
    if (data['role'] === 'remove') {
      if (!member) throw new Refusal(404, '这个账号不是企业成员。');
      team.members = team.members.filter((known) => known !== member);
    } else {
      const role = readRole(data);
      if (member) member.role = role;
      else team.members.push({ accountId: changed.id, role });
    }
    recordChange(service, team, account, 'member');
  }

  function createStaff({ team, account, data }: Place) {
    const username = textOf(data['username']).trim();
    const password = textOf(data['password']);
    const role = readRole(data);
    checkNewUsername(service, username);
    // With the u flag a character outside the basic plane counts once, and with s a line break
    // counts too.
    if (!/^.{6,72}$/su.test(password)) throw new Refusal(400, '初始密码须为 6–72 个字符。');
    // The new account is not taken back if a later step fails, so role, username and password are
    // all checked before this line. It starts without points of its own and is billed to the team
    // at once.
    const staff = state.createAccount(username, password, { quota: 0 });
    isStaff(staff).isStaff = true;
    chooseBilling(service, staff, team.id);
    team.members.push({ accountId: staff.id, role });
    recordChange(service, team, account, 'staff');
  }

  function transfer({ team, account, data }: Place) {
    const points = Number(data['points']);
    const requestId = textOf(data['requestId']).toLowerCase();
    const isFunding = data['direction'] === 'fund';
    if (!isFunding && data['direction'] !== 'return') throw new Refusal(400, '划转方向无效。');
    if (!isUuid(requestId)) throw new Refusal(400, '请求编号无效。');
    // The pattern is matched against the value as text, because a number cannot show how many
    // decimals were meant: 12.3456 passes, 1.00001 does not. Zero fits the pattern and is caught
    // by the second test.
    if (!/^\d+(\.\d{1,4})?$/.test(String(data['points'])) || points <= 0) {
      throw new Refusal(400, '请输入大于 0 的积分，最多保留 4 位小数。');
    }
    const reason = `transfer:${requestId}`;
    const [from, to] = isFunding ? [account, team.wallet] : [team.wallet, account];
    // The account is one side of the transfer in both directions, so its bookings show whether the
    // id was used. A retry counts as the same transfer only if the receiving purse holds exactly
    // this amount under the reason; another direction, team or amount is refused. A true retry
    // returns before the history is written again.
    if (state.isBooked(account, reason)) {
      // Asked again after a lost answer: it is done already.
      if (to.ledger[reason] === toQuota(points)) return;
      throw new Refusal(409, '请求编号已用于另一笔划转。');
    }
    if (!state.transfer(from, to, points, reason)) {
      throw new Refusal(409, '划转金额超过当前可用积分。');
    }
    recordChange(service, team, account, 'transfer');
  }

  function chooseBillingOf({ account }: CloudRequest, { teamId }: Data) {
    const chosen = teamId === null || teamId === '' ? null : findTeam(service, account, teamId);
    // Must be read before the choice changes, since going back to the personal purse is recorded
    // in the team that is left. A switch from one team to another is recorded only in the new one.
    const left = billingOf(service, account).team;
    chooseBilling(service, account, chosen?.id ?? null);
    const team = chosen ?? left;
    if (team) recordChange(service, team, account, 'billing');
    return {};
  }

  function edit(project: Project, { team, account, data }: Place) {
    const document = findDocument(project, data);
    // Revisions travel as strings, so a number from the client is refused even when it is equal.
    if (data['revision'] !== String(document.revision)) {
      throw new Refusal(409, '这份资料已被他人修改。请先复制你的文字，再关闭并重新打开资料。');
    }
    const text = data['text'] === undefined ? document.text : readText(data);
    // The arguments are evaluated first, so a bad title or source throws before the document is
    // touched. An edit without text keeps the old one.
    Object.assign(document, readDocument(data, [200, 1_000]), { text });
    // Makes copies opened earlier stale, so a later save from one of them is refused instead of
    // overwriting this edit.
    document.revision += 1;
    recordChange(service, team, account, 'edit');
  }

  return {
    list: ({ account }) => ({
      teams: teamsOf(service, account).map((team) => teamRecord(team, account)),
      isStaff: isStaff(account).isStaff,
      billing: billingRecord(billingOf(service, account)),
      personalBalance: account.quota / QUOTA_PER_POINT,
    }),
    create: ({ account }, data) => {
      if (isStaff(account).isStaff) throw new Refusal(403, '员工账号不能创建企业。');
      const team = newTeam(randomUUID(), readName(data), account);
      allTeams(service).push(team);
      recordChange(service, team, account, 'create');
      return { id: team.id };
    },
    project: inTeam(owners, ({ team, account, data }) => {
      const project = { id: randomUUID(), name: readName(data), documents: [] };
      team.projects.push(project);
      recordChange(service, team, account, 'project');
      return { id: project.id };
    }),
    member: inTeam(owners, changeMember),
    staff: inTeam(owners, createStaff),
    transfer: inTeam(owners, transfer),
    billing: chooseBillingOf,
    import: inProject(writers, (project, { team, account, data }) => {
      // Title, source and text are all checked while the object is built; a refusal leaves the
      // project as it was.
      const document = {
        id: randomUUID(),
        ...readDocument(data, [160, 240]),
        text: readText(data),
        revision: 1,
        uploadedBy: account.id,
        uploadedAt: Math.floor(now() / 1_000),
      };
      project.documents.push(document);
      recordChange(service, team, account, 'import');
      return { id: document.id };
    }),
    document: inProject(everyone, (project, { data }) => {
      const { revision, title, source, text } = findDocument(project, data);
      return { revision: String(revision), title, source, text };
    }),
    edit: inProject(writers, edit),
    delete: inProject(writers, (project, { team, account, data }) => {
      const document = findDocument(project, data);
      project.documents = project.documents.filter((known) => known !== document);
      recordChange(service, team, account, 'delete');
    }),
    search: inProject(everyone, ({ documents }, { data }) => {
      const query = textOf(data['query']).trim();
      if (!query || query.length > 500) throw new Refusal(400, '请输入 1–500 个字符的检索关键词。');
      const hits = searchPieces(documents, query, MOST_HITS);
      return {
        hits: hits.map(({ title, source, position, text }) => ({ title, source, position, text })),
      };
    }),
  };
}
