/*
 * Gathers messaging channels, matrix accounts and office connectors into rows of one shape, each
 * with a status and a reason. loadAccountDirectory starts the reads together, joins the areas in a
 * fixed order and fills a failed area from the rows of the former read. Pauses are laid over the
 * result last, so `read` stays free of them and can be handed back as `known` next time. The only
 * state kept between calls is the cache of requests sorted by account.
 */
import { type ChannelAccount, loadChannelAccounts } from '../../../shared/channelAccounts.ts';
import type {
  MatrixAccount,
  MatrixAccountType,
  MatrixPublishRequest,
  MatrixWorkspaceSummary,
} from '../../../shared/matrix.ts';
import { anyMap, z } from '../../agent/records/zod.ts';
import { createWorkbenchRequester, type WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { parsePausedConnectors } from '../connectors/connectors.ts';
import { accountTypes } from '../matrix/accounts/accountTypes.ts';
import { hasPublishQuota, parseMatrixUtcTime } from '../matrix/matrixRecords.ts';
import { matrixRequest } from '../matrix/matrixRequest.ts';
import { isOpen, providerFor } from '../matrix/matrixState.ts';
import {
  isUsableAccount,
  maskAccountId,
  officeConnectorNames,
  type OfficeProvider,
  type OpsAccountRow,
  type OpsArea,
  type OpsStatus,
} from './opsAccounts.ts';

/** The signed-in account in the space that pays for it. */
export interface OpsSpace {
  readonly username: string;
  /** Null in the personal space. */
  readonly teamId: string | null;
  /** Tells the spaces of all accounts on this computer apart. */
  readonly key: string;
  readonly name: string;
}

export interface OpsDirectory {
  /**
   * The rows with pauses applied; choosing an account for a chat goes by these.
   */
  readonly accounts: readonly OpsAccountRow[];
  /** The accounts before anybody looked at what is paused. */
  readonly read: readonly OpsAccountRow[];
  /** What could not be read. Its accounts are those that were known before. */
  readonly errors: readonly OpsArea[];
  /**
   * Taken once all reads have settled, even if some failed, so it doesn't date the rows that were
   * kept.
   */
  readonly syncedAtMs: number;
}

const EXPIRES_SOON_MS = 7 * 24 * 60 * 60 * 1_000;
const PAGE_SIZE = 100;

const channelReasons = { expired: '授权过期，请重新连接。', revoked: '平台已撤销授权。' };

function channelEntry(channel: ChannelAccount): OpsAccountRow {
  const { key, platform, authorization, account, name, state } = channel;
  const isWeChat = platform === 'wechat';
  const origin = authorization === 'manual' ? '本机凭据 · 本机可用' : '平台扫码授权';
  return {
    key,
    // Without a name of its own the account goes by its id.
    name: name === account ? maskAccountId(account) : name,
    app: platform,
    area: '微信渠道',
    platform: isWeChat ? '微信公众号' : '企业微信',
    status: state === 'connected' ? '已连接' : '已失效',
    reason: state === 'connected' ? origin : channelReasons[state],
    connector: isWeChat ? 'wechat-publisher' : 'wecom-documents',
    channel,
  };
}

const matrixReasons: Partial<Record<OpsStatus, string>> = {
  已停用: '账号当前不可用，请在矩阵运营中检查授权及额度。',
  已失效: '授权已过期，请在矩阵运营中重新授权。',
  待核验: '无法确认授权期限，请在平台核对。',
};

/**
 * The order of the checks decides. An expiry that can't be parsed comes first, as the time left is
 * unknown; expiry then outranks a missing quota, so an expired account asks for a new
 * authorisation.
 */
function matrixStatus(account: MatrixAccount, expiresMs: number | undefined): OpsStatus {
  if (account.expiresAt && expiresMs === undefined) return '待核验';
  // An account without an expiry has endless time left and passes both time checks.
  const left = (expiresMs ?? Infinity) - Date.now();
  if (left <= 0) return '已失效';
  if (!hasPublishQuota(account)) return '已停用';
  return left <= EXPIRES_SOON_MS ? '即将到期' : '已连接';
}

type Reviews = readonly MatrixPublishRequest[];

/**
 * The type is part of the name, so id 42 of type 1 and id 42 of type 2 stay apart. Text conversion
 * makes 42 and '42' the same name, "2 42" for type 2.
 */
const accountName = (type: unknown, authId: unknown): string => `${String(type)} ${String(authId)}`;

/** An agent files requests too, so the payload can hold anything. */
function accountsIn(payload: unknown): Set<string> {
  const tasks = anyMap.safeParse(payload).data?.['tasks'];
  // Without a task list the payload itself is taken as the single entry.
  const entries: readonly unknown[] = Array.isArray(tasks) ? tasks : [payload];
  const names = entries.flatMap((entry) => {
    const { data } = anyMap.safeParse(entry);
    // Entries that aren't objects are skipped, and a missing type counts as 1.
    return data ? [accountName(data['authType'] ?? 1, data['authId'])] : [];
  });
  // A set, so a request with several tasks for one account is listed there once.
  return new Set(names);
}

/** The requests of each account, sorted once: a space has many of both. */
const sortedReviews = new WeakMap<Reviews, ReadonlyMap<string, Reviews>>();

/**
 * The cache goes by the identity of the array, not its content: a list changed in place after the
 * first call would still give the old result. Accounts from one summary share its array and so
 * sort it once.
 */
function reviewsOf({ authId }: MatrixAccount, type: MatrixAccountType, reviews: Reviews): Reviews {
  let sorted = sortedReviews.get(reviews);
  if (!sorted) {
    const lists = new Map<string, MatrixPublishRequest[]>();
    for (const review of reviews) {
      for (const name of accountsIn(review.payload)) {
        const list = lists.get(name);
        if (list) list.push(review);
        else lists.set(name, [review]);
      }
    }
    sorted = lists;
    sortedReviews.set(reviews, sorted);
  }
  return sorted.get(accountName(type, authId)) ?? [];
}

export function matrixAccountEntry(
  account: MatrixAccount,
  type: MatrixAccountType,
  { reviews }: Pick<MatrixWorkspaceSummary, 'reviews'>,
): OpsAccountRow {
  const expiresMs = parseMatrixUtcTime(account.expiresAt);
  const status = matrixStatus(account, expiresMs);
  return {
    key: `matrix:${type}:${account.authId}`,
    name: account.username,
    app: 'matrix',
    area: '矩阵运营',
    platform: `TikTok ${accountTypes[type].name}`,
    status,
    reason: matrixReasons[status] ?? '本空间授权 · 发布需单独审核',
    matrix: {
      account,
      type,
      reviews: reviewsOf(account, type, reviews ?? []),
      ...(expiresMs !== undefined && { expiresMs }),
    },
  };
}

/** Fails when the service answers for another space than the one on screen. */
export async function loadMatrixAccounts({ username, teamId }: OpsSpace): Promise<OpsAccountRow[]> {
  const summary = await matrixRequest(username, 'summary');
  const { scope, boundCount } = summary;
  // A team must match exactly, such as "team:7" for teamId 7; for the personal space only the
  // "user:" prefix is checked.
  if (teamId ? scope !== `team:${teamId}` : !scope.startsWith('user:')) {
    throw new Error('矩阵空间已变化');
  }
  const rows: OpsAccountRow[] = [];
  // An empty list here is a successful answer, so rows known before are dropped rather than kept.
  if (!isOpen(summary) || !boundCount) return rows;
  const ask = providerFor(username, scope);
  for (const type of [1, 2] as const) {
    const { operation } = accountTypes[type];
    // One page is assumed until the first answer gives the count. With 250 accounts of a type,
    // pages becomes 3 and the loop ends after the third.
    for (let pageNum = 1, pages = 1; pageNum <= pages; pageNum += 1) {
      // oxlint-disable-next-line no-await-in-loop -- each page tells whether there is another
      const page = await ask(operation, { pageNum, pageSize: PAGE_SIZE });
      rows.push(...page.records.map((account) => matrixAccountEntry(account, type, summary)));
      // An empty page or an unusable count ends this type, keeping the rows read so far.
      if (page.records.length === 0 || !Number.isSafeInteger(page.pages)) break;
      ({ pages } = page);
    }
  }
  return rows;
}

const officeStates = z.record(z.string(), z.object({ state: z.string() }));
/**
 * A state not listed here, or none at all, ends up as 待核验.
 */
const officeStatuses = new Map<string | undefined, OpsStatus>([
  ['connected', '已连接'],
  ['expired', '已失效'],
  ['connecting', '连接中'],
  ['disconnected', '待连接'],
]);

async function loadOfficeConnectors(request: WorkbenchRequester): Promise<OpsAccountRow[]> {
  // An answer of another shape throws, which makes the whole office area count as failed.
  const states = officeStates.parse(await request('officeStatus'));
  // The rows follow the fixed names, so a provider missing from the answer still gets one. kdocs
  // and wps365 share the connector wps, so pausing it stops both.
  return (Object.keys(officeConnectorNames) as OfficeProvider[]).map((provider) => ({
    key: provider,
    name: officeConnectorNames[provider],
    app: provider,
    area: '办公连接器',
    platform: '办公连接器',
    status: officeStatuses.get(states[provider]?.state) ?? '待核验',
    reason: '本机工具授权 · 网页登录状态独立',
    connector: provider === 'kdocs' || provider === 'wps365' ? 'wps' : provider,
  }));
}

/** What the user has paused is not for the agent, whatever its authorisation. */
function withPause(row: OpsAccountRow, paused: readonly string[] | undefined): OpsAccountRow {
  // Rows that are already unusable keep their own status and reason. Matrix rows have no connector
  // and can't be paused here.
  if (!row.connector || !isUsableAccount(row)) return row;
  // Unknown preferences withhold the account, since it may have been paused.
  if (!paused) return { ...row, status: '待核验', reason: '暂时无法确认连接器是否启用。' };
  if (!paused.includes(row.connector)) return row;
  return { ...row, status: '已停用', reason: '连接器已暂停，授权保留。' };
}

/** Never fails as a whole: what could not be read is named, and stays as it was in `known`. */
export async function loadAccountDirectory(
  space: OpsSpace,
  known: readonly OpsAccountRow[] = [],
): Promise<OpsDirectory> {
  const request = createWorkbenchRequester(space.username);
  const errors: OpsArea[] = [];
  // Turns a failure into undefined, so one rejected read doesn't reject Promise.all and lose the
  // others. The channel loader isn't wrapped: it reports gaps through `incomplete`.
  const settled = async <Value>(work: Promise<Value>) => work.catch(() => undefined);
  const [channels, matrix, office, paused] = await Promise.all([
    loadChannelAccounts(
      request,
      known.flatMap(({ channel }) => channel ?? []),
    ),
    settled(loadMatrixAccounts(space)),
    settled(loadOfficeConnectors(request)),
    settled(request('connectorPreferences').then(parsePausedConnectors)),
  ]);
  if (channels.incomplete) errors.push('微信渠道');
  // An empty list is truthy, so only a failed read is named, not an area without accounts.
  if (!matrix) errors.push('矩阵运营');
  if (!office) errors.push('办公连接器');
  if (!paused) errors.push('启用状态');
  const knownIn = (name: OpsArea) => known.filter(({ area }) => area === name);
  const read = [
    ...channels.accounts.map(channelEntry),
    ...(matrix ?? knownIn('矩阵运营')),
    ...(office ?? knownIn('办公连接器')),
  ];
  // Kept rows go through this too, so a fresh pause applies even to an area that failed.
  const accounts = read.map((row) => withPause(row, paused));
  return { accounts, read, errors, syncedAtMs: Date.now() };
}
