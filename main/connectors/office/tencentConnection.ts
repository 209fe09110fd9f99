/** Tencent Docs is connected with a token: pasted, or fetched once the user has agreed on a page. */
import type { OwnerContext } from '../../cloud/owner.ts';
import {
  newTencentAuthCode,
  pollTencentDocsToken,
  tencentAuthPageUrl,
  tencentAuthTimeoutMs,
} from '../tencentDocs/authorization.ts';
import {
  beginAttempt,
  endAttempt,
  findAttempt,
  type OfficeConnectionAttempt,
  setConnectionError,
} from './connectionAttempts.ts';
import { verifyTencentDocsToken } from './mcp/officeMcpClient.ts';
import { forgetTencentExpiry, writeConnection } from './officeRecords.ts';

/** Opens the window for authorising, on the page where tokens are made unless one is named. */
export type OpenTencentAuthorization = (page?: string) => () => void;

export interface TencentContext extends OwnerContext {
  openTencentAuthorization: OpenTencentAuthorization;
}

const CONNECTOR = 'tencent-docs';
const WAITING = '在腾讯文档页面点「同意」，再回来点击「已完成授权」。';
const VERIFYING = '正在验证腾讯文档授权。';
const EXPIRED = '腾讯文档授权已过期，请重新打开授权页。';

/** Stores a token that the service accepts, unless the attempt or the account has ended. */
export async function connectWithToken(
  { owner, assertActive }: OwnerContext,
  token: string,
  { signal }: Pick<OfficeConnectionAttempt, 'signal'>,
): Promise<void> {
  const assertWanted = () => {
    signal.throwIfAborted();
    assertActive();
  };
  await verifyTencentDocsToken(token, signal);
  assertWanted();
  await forgetTencentExpiry(owner);
  assertWanted();
  await writeConnection(owner, CONNECTOR, { token });
}

export function beginTencentAuthorization(context: TencentContext): void {
  const { owner, openTencentAuthorization } = context;
  const code = newTencentAuthCode();
  const attempt = beginAttempt(CONNECTOR, owner, WAITING);
  const tencent = { code, isVerifying: false, close: () => {} };
  attempt.tencent = tencent;
  const expire = () => {
    setConnectionError(CONNECTOR, owner, EXPIRED);
    attempt.abort();
  };
  const timer = setTimeout(expire, tencentAuthTimeoutMs).unref();
  attempt.signal.addEventListener('abort', () => {
    clearTimeout(timer);
    endAttempt(CONNECTOR, owner);
    tencent.close();
  });
  try {
    tencent.close = openTencentAuthorization(tencentAuthPageUrl(code));
  } catch (error) {
    attempt.abort();
    throw error;
  }
}

/** Asks once whether the user has agreed. An attempt that cannot be confirmed yet goes on. */
export async function confirmTencentAuthorization(context: OwnerContext): Promise<void> {
  const { owner, assertActive } = context;
  const attempt = findAttempt(CONNECTOR, owner);
  const tencent = attempt?.tencent;
  if (!attempt || !tencent) throw new Error('请先打开腾讯文档授权页。');
  if (tencent.isVerifying) return;
  tencent.isVerifying = true;
  attempt.message = VERIFYING;
  try {
    const progress = await pollTencentDocsToken(tencent.code, attempt.signal);
    assertActive();
    if (progress.state === 'pending') {
      attempt.message = '腾讯文档还未收到同意。请在授权页完成后再验证。';
      return;
    }
    if (progress.state === 'approved') await connectWithToken(context, progress.token, attempt);
    else setConnectionError(CONNECTOR, owner, EXPIRED);
    attempt.abort();
  } catch (error) {
    if (!attempt.signal.aborted) throw error;
  } finally {
    tencent.isVerifying = false;
    if (attempt.message === VERIFYING) attempt.message = WAITING;
  }
}

export function reopenTencentAuthorization(context: TencentContext): void {
  const tencent = findAttempt(CONNECTOR, context.owner)?.tencent;
  if (!tencent) return void context.openTencentAuthorization();
  const closeFormer = tencent.close;
  const close = context.openTencentAuthorization(tencentAuthPageUrl(tencent.code));
  // The former one may belong to another window.
  tencent.close = () => {
    closeFormer();
    close();
  };
}
