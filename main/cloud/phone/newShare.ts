/*
 * Opens a new share for a session and builds the grants that go with it. share reads and checks
 * the window's wish, has the user pick the project folder if reports are wanted, and asks for
 * consent to the whole. It then stores a provisional record, calls the service and completes the
 * record from the answer. The grant for automatic sync ties consent to a moment, a project and the
 * messages that existed by then; mobileLinks.ts also uses it to switch sync on later.
 */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { longestShareTitle, redactSharedText } from '../../../shared/phoneSharing.ts';
import { type Link, sharedSession } from './link.ts';
import { type AutoSyncGrant, type MobileShare } from './linkState.ts';
import { checkProjectDirectory, type ReportGrant } from './reportCopies.ts';
import {
  checkLinkId,
  checkOptionalMessages,
  checkSharedMessages,
  checkSharedText,
  LONGEST_NAME,
  nowInSeconds,
  sha256,
  type ShareContext,
  ShareRequestError,
  type SharedMessage,
} from './shareChecks.ts';

const MOST_FILES = 10;
const MOST_OLD_MESSAGES = 50_000;
/**
 * In seconds: one hour, one day, seven days and thirty days. Other values are refused, not
 * rounded.
 */
const durations = [3_600, 86_400, 604_800, 2_592_000];
export const AUTO_SYNC_NOTICE =
  '\n仅在这条会话的授权期内自动同步后续可见文字。不会自动上传旧消息、文件、推理或工具记录。';

/**
 * Picks the three fields by name, so extra fields and their order do not change the hash. If the
 * session moves to another folder or project, the key differs and autoSync refuses.
 */
export const projectKeyOf = ({ sessionId, workingDir, project }: ShareContext) =>
  sha256(JSON.stringify({ sessionId, workingDir, project }));

export function createAutoSyncGrant(context: ShareContext, baseline: unknown): AutoSyncGrant {
  if (!Array.isArray(baseline) || baseline.length > MOST_OLD_MESSAGES) {
    throw new ShareRequestError();
  }
  // The baseline lists the ids of messages that were there before the consent. They are kept as
  // hashes, and one malformed id fails the whole grant.
  return {
    sessionId: context.sessionId,
    projectKey: projectKeyOf(context),
    since: nowInSeconds(),
    excluded: baseline.map((id) => sha256(checkLinkId(id))),
  };
}

/**
 * The project id is new on each call, so a grant made again for the same folder does not match
 * tasks issued for the earlier one.
 */
async function createReportGrant(context: ShareContext, folder: string): Promise<ReportGrant> {
  if (!context.project || folder !== context.workingDir) {
    throw new ShareRequestError('必须选择当前会话所属项目的目录。');
  }
  return { ...context, identity: await checkProjectDirectory(folder), projectId: randomUUID() };
}

/** The user points at the folder in a dialog, so that no window alone can open one to the phone. */
async function askForReportGrant(link: Link, context: ShareContext): Promise<ReportGrant> {
  const { workingDir, project } = context;
  if (!workingDir || !project) throw new ShareRequestError('请先把会话关联到具体项目。');
  // Taken before the dialog opens, to be compared with the folder as it is afterwards. The path
  // alone would not show that the folder was replaced while the dialog stood open.
  const { identity } = await createReportGrant(context, workingDir);
  if ((await link.chooseFolder(workingDir)) !== workingDir) {
    throw new ShareRequestError('请选择当前项目的原始目录。');
  }
  const grant = await createReportGrant(context, workingDir);
  if (grant.identity !== identity) throw new ShareRequestError('项目目录已变化，请重新确认。');
  return grant;
}

function checkFileIds(value: unknown, spaceId: string | null): string[] {
  const ids: unknown[] = Array.isArray(value) ? value : [];
  // A missing value means no files, but null or any other non-list is refused. Files are accepted
  // solely where the space id is null.
  const isValid =
    (value === undefined || Array.isArray(value)) &&
    ids.length <= MOST_FILES &&
    ids.every((id) => typeof id === 'string' && /^[0-9a-f]{32}$/.test(id)) &&
    (ids.length === 0 || spaceId === null);
  if (!isValid) throw new ShareRequestError();
  return ids as string[];
}

interface ShareWish {
  title: string;
  mode: 'snapshot' | 'sync';
  messages: SharedMessage[];
  fileIds: string[];
  expiresIn: number;
  autoText: boolean;
}

function readShareWish({ payload, spaceId }: Link): ShareWish {
  const autoText = payload['autoText'] === true;
  // With automatic sync the share may start empty, as later messages will fill it. Otherwise at
  // least one message must be chosen.
  const messages = autoText
    ? checkOptionalMessages(payload['messages'])
    : checkSharedMessages(payload['messages']);
  const fileIds = checkFileIds(payload['fileIds'], spaceId);
  const { mode, expiresIn } = payload;
  if (mode !== 'sync' && mode !== 'snapshot') throw new ShareRequestError();
  // Automatic sync sends text onwards, so it needs sync mode and excludes file references.
  if (autoText && (mode !== 'sync' || fileIds.length > 0)) {
    throw new ShareRequestError('自动同步只允许可见文字。');
  }
  const title = checkSharedText(payload['title'], longestShareTitle);
  if (typeof expiresIn !== 'number' || !durations.includes(expiresIn)) {
    throw new ShareRequestError();
  }
  return { title, mode, messages, fileIds, expiresIn, autoText };
}

function describeShare(
  { title, messages, fileIds, expiresIn, autoText }: ShareWish,
  grant: ReportGrant | undefined,
): string {
  // For the box alone: 86_400 seconds are shown as 24 hours.
  const hours = expiresIn / 3_600;
  const content = `${title} · ${messages.length} 条已选消息 · ${fileIds.length} 个资料库引用 · ${hours} 小时`;
  const files = grant
    ? `仅允许在 ${grant.workingDir} 新建手机逐次批准的 Markdown 报告副本。`
    : '不授权读写项目文件。';
  return `${content}\n确认此会话属于当前账号，且有权共享以上内容。${autoText ? AUTO_SYNC_NOTICE : ''}\n${files}`;
}

/** Shares the session that the window names, as the user has agreed to it in a box. */
export async function share(link: Link): Promise<unknown> {
  const { context, key, share: known } = sharedSession(link);
  // An unexpired share must be revoked first, or its record would be overwritten here while the
  // service still honours it.
  if (known && known.expiresAt > nowInSeconds()) {
    throw new ShareRequestError('已有授权，请先刷新并撤销旧共享。');
  }
  const wish = readShareWish(link);
  const grant =
    link.payload['reports'] === true ? await askForReportGrant(link, context) : undefined;
  const project = grant && {
    projectId: grant.projectId,
    projectName: checkSharedText(redactSharedText(basename(grant.workingDir)), LONGEST_NAME),
  };
  const question = wish.mode === 'sync' ? '认领并开启双向同步？' : '认领并共享只读快照？';
  await link.confirm(question, describeShare(wish, grant));
  // Built after the consent, so messages written while the box was open fall before its start
  // time.
  const auto = wish.autoText ? createAutoSyncGrant(context, link.payload['baseline']) : undefined;
  // Stored before the service is called, so the report grant is not lost if the answer never
  // arrives: follow can match it by project id. The zero expiry keeps this provisional record from
  // counting as an open share, so a new attempt is not blocked.
  const made: MobileShare = { shareId: '', expiresAt: 0, grant, receipts: {} };
  link.bound().shares[key] = made;
  await link.save();
  const { autoText, ...data } = wish;
  const answer = await link.asDevice('share-session', {
    sessionId: context.sessionId,
    ...data,
    ...project,
    ...(autoText && { autoText }),
  });
  made.shareId = checkLinkId(answer['shareId']);
  made.expiresAt = Number(answer['expiresAt']);
  // Set last, so automatic sync is not granted until the service has accepted the share.
  made.auto = auto;
  await link.save();
  return { shareId: made.shareId };
}
