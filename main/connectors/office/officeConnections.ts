/*
 * Connects an owner to the office services, ends those connections and tells how each stands.
 * Control enters at `runOfficeOperation`, which checks the context and the provider, runs the
 * named operation and then reads the states afresh. Connecting goes on in the background: a
 * running attempt, a stored error and the sealed record are the three places that `readState`
 * looks through, in that order. A connection that fails later therefore reaches the caller through
 * a later reading of the states and not as a rejected call. KDocs needs extra care, since its one
 * login is shared by all owners on the computer.
 */
import { canEncrypt } from '../../cloud/secureStorage.ts';
import type { OwnerContext } from '../../cloud/owner.ts';
import type { JsonObject } from '../../../shared/jsonObject.ts';
import { errorMessage } from '../../lib/errorTexts.ts';
import { isTencentDocsToken } from '../tencentDocs/authorization.ts';
import {
  beginAttempt,
  endAttempt,
  findAttempt,
  findConnectionError,
  isOtherConnecting,
  type OfficeConnectionAttempt,
  setConnectionError,
} from './connectionAttempts.ts';
import {
  isOfficeConnectorId,
  type OfficeCliId,
  type OfficeConnectorId,
  officeConnectorIds,
} from './officeConnectors.ts';
import {
  forgetConnection,
  forgetKdocsOwner,
  hasConnection,
  isTencentTokenExpired,
  readKdocsOwner,
  readTencentToken,
  writeConnection,
  writeKdocsOwner,
} from './officeRecords.ts';
import { loginOfficeCli, openInBrowser } from './programs/loginOfficeCli.ts';
import { runOfficeCli } from './programs/runOfficeCli.ts';
import {
  beginTencentAuthorization,
  confirmTencentAuthorization,
  connectWithToken,
  reopenTencentAuthorization,
  type TencentContext,
} from './tencentConnection.ts';

export const TENCENT_EXPIRED = '腾讯文档授权已失效，请在连接器中重新授权。';
const UNKNOWN_CONNECTOR = '本地连接器无效。';

export interface OfficeConnectionState {
  /** `paused` is told to agents alone. */
  state: 'connecting' | 'error' | 'expired' | 'connected' | 'disconnected' | 'paused';
  message?: string;
  /** Present while the user is asked to agree on a page of Tencent Docs. */
  canConfirmAuthorization?: boolean;
}

export type OfficeConnectionStates = Record<OfficeConnectorId, OfficeConnectionState>;

async function readStoredState(
  owner: string,
  connector: OfficeConnectorId,
): Promise<OfficeConnectionState> {
  // For the other connectors this is `false`, so they skip the expiry check and their record alone
  // decides.
  const token = connector === 'tencent-docs' && (await readTencentToken(owner));
  // Expiry is asked before the record, which still exists for an expired token and would otherwise
  // read as connected.
  if (token && (await isTencentTokenExpired(owner, token))) {
    return { state: 'expired', message: TENCENT_EXPIRED };
  }
  return { state: (await hasConnection(owner, connector)) ? 'connected' : 'disconnected' };
}

async function readState(
  owner: string,
  connector: OfficeConnectorId,
): Promise<OfficeConnectionState> {
  // An attempt hides an older error, and an error hides the record: after a failed reconnection
  // the state is `error` even if the earlier record still stands.
  const attempt = findAttempt(connector, owner);
  if (attempt) {
    const { message, tencent } = attempt;
    // Without `tencent` this is undefined, and spreading it adds no field. While the authorization
    // is being verified the field is present but false.
    const confirmation = tencent && { canConfirmAuthorization: !tencent.isVerifying };
    return { state: 'connecting', message, ...confirmation };
  }
  const message = findConnectionError(connector, owner);
  if (message !== undefined) return { state: 'error', message };
  // A record that cannot be read counts as disconnected. A rejection here would fail the
  // `Promise.all` of `readOfficeConnectionStates` and hide the other connectors too.
  return readStoredState(owner, connector).catch(() => ({ state: 'disconnected' }));
}

export async function readOfficeConnectionStates(owner: string): Promise<OfficeConnectionStates> {
  const states = await Promise.all(
    officeConnectorIds.map(async (id) => [id, await readState(owner, id)] as const),
  );
  return Object.fromEntries(states) as OfficeConnectionStates;
}

/** Whoever quit the application while connecting is still noted, but holds no login. */
const isKdocsConnected = (owner: string) => hasConnection(owner, 'kdocs').catch(() => true);

/** The computer has one KDocs login. Answers whether this attempt has taken it. */
async function takeKdocsLogin({ owner, assertActive }: OwnerContext): Promise<boolean> {
  const noted = await readKdocsOwner();
  // A noted owner counts as holder while a record backs the note. If A is noted with a record, B
  // is refused and A gets `false`; if A's record is gone, B may take the login and gets `true`.
  const holder = noted !== undefined && (await isKdocsConnected(noted)) ? noted : undefined;
  if ((holder !== undefined && holder !== owner) || isOtherConnecting('kdocs', owner)) {
    throw new Error('当前电脑的金山文档连接已绑定另一个 Orvane 账号。请先在原账号断开连接。');
  }
  // The reads above took time, so the owner is checked again before the note is overwritten.
  assertActive();
  await writeKdocsOwner(owner);
  return holder === undefined;
}

async function connectByProgram(
  connector: OfficeCliId,
  context: OwnerContext,
  attempt: OfficeConnectionAttempt,
): Promise<void> {
  // `true` means that nobody held the login before. An owner who merely reconnects gets `false`,
  // so a failure leaves the note in place for the login that may still stand.
  const isNewHolder = connector === 'kdocs' && (await takeKdocsLogin(context));
  try {
    await loginOfficeCli(connector, context, attempt);
    // A cancellation or a change of owner may arrive just as the tool ends. The record comes last
    // because its existence is what makes the connector count as connected.
    attempt.signal.throwIfAborted();
    context.assertActive();
    await writeConnection(context.owner, connector);
  } catch (error) {
    if (isNewHolder) await forgetKdocsOwner();
    throw error;
  }
}

function assertCanStore(): void {
  if (!canEncrypt()) throw new Error('系统凭证加密不可用。');
}

function readToken({ token }: JsonObject): string {
  // A value that is not a string is refused with the same message as a malformed token; blanks
  // around a pasted token are dropped.
  const text = typeof token === 'string' ? token.trim() : '';
  if (!isTencentDocsToken(text)) throw new Error('请粘贴腾讯文档官方页面生成的个人 Token。');
  return text;
}

/** Begins to connect; how that goes is told by the states alone. */
function connectOfficeConnector(
  connector: OfficeConnectorId,
  context: OwnerContext,
  data: JsonObject,
): void {
  const { owner } = context;
  assertCanStore();
  // A second request during an attempt changes nothing, and its token is not even looked at.
  if (findAttempt(connector, owner)) return;
  // Read before the attempt begins: a refused token is thrown to the caller, whereas an attempt
  // begun earlier would have no work to end it.
  const token = connector === 'tencent-docs' ? readToken(data) : '';
  const attempt = beginAttempt(connector, owner, '正在准备连接。');
  const work =
    connector === 'tencent-docs'
      ? connectWithToken(context, token, attempt)
      : connectByProgram(connector, context, attempt);
  void work
    .catch((error: unknown) => {
      // A cancelled attempt leaves no error, so the state falls back to what was there before.
      if (attempt.signal.aborted) return;
      // Stored before `finally` ends the attempt, so the state passes from `connecting` to `error`
      // with no other state between.
      setConnectionError(connector, owner, errorMessage(error) || '连接未完成，请重试。');
    })
    .finally(() => endAttempt(connector, owner));
}

/** The login stays when the tool cannot end it, and so does the record. */
async function disconnect(
  connector: OfficeConnectorId,
  { owner, assertActive }: OwnerContext,
): Promise<void> {
  // Asked twice, before and after the logout, because an attempt can begin while the tool runs.
  const assertIdle = () => {
    if (findAttempt(connector, owner)) throw new Error('请先结束正在进行的连接。');
  };
  assertIdle();
  // The KDocs login of this computer may be another account's.
  const isForeign = connector === 'kdocs' && (await readKdocsOwner()) !== owner;
  if (connector !== 'tencent-docs' && !isForeign) {
    await runOfficeCli(owner, connector, ['auth', 'logout'], { assertActive });
    assertActive();
    // Another window may have begun to connect anew.
    assertIdle();
    if (connector === 'kdocs') await forgetKdocsOwner();
  }
  await forgetConnection(owner, connector);
  // Clears an old error, which `readState` would otherwise show in place of `disconnected`.
  setConnectionError(connector, owner, undefined);
}

function cancel(connector: OfficeConnectorId, { owner }: OwnerContext): void {
  const attempt = findAttempt(connector, owner);
  if (!attempt) return;
  // The attempt is not removed here: the state stays `connecting` with this message until the work
  // has settled.
  attempt.message = '正在取消连接。';
  attempt.abort();
}

async function openAuthorization(
  connector: OfficeConnectorId,
  context: TencentContext,
): Promise<void> {
  if (connector === 'tencent-docs') return reopenTencentAuthorization(context);
  // Missing without an attempt, and also at the start of each login step, because `loginOfficeCli`
  // clears the link until the tool names a new one.
  const url = findAttempt(connector, context.owner)?.url;
  if (!url) throw new Error('授权链接尚未生成。');
  await openInBrowser(url);
}

function assertTencentDocs(connector: OfficeConnectorId): void {
  if (connector !== 'tencent-docs') throw new Error(UNKNOWN_CONNECTOR);
}

type Operation = (
  connector: OfficeConnectorId,
  context: TencentContext,
  data: JsonObject,
) => void | Promise<void>;

const operations = new Map<string, Operation>([
  ['officeConnect', connectOfficeConnector],
  [
    'officeAuthorize',
    (connector, context) => {
      assertTencentDocs(connector);
      assertCanStore();
      // Any running attempt for this connector keeps a second one from starting, also one begun
      // with a pasted token.
      if (!findAttempt(connector, context.owner)) beginTencentAuthorization(context);
    },
  ],
  [
    'officeConfirmAuthorization',
    (connector, context) => {
      assertTencentDocs(connector);
      return confirmTencentAuthorization(context);
    },
  ],
  ['officeCancel', cancel],
  ['officeDisconnect', disconnect],
  ['officeOpenAuthorization', openAuthorization],
]);

/** Every operation answers the states of all connectors. */
export async function runOfficeOperation(
  context: TencentContext,
  operation: string,
  data: JsonObject,
): Promise<OfficeConnectionStates> {
  context.assertActive();
  // `officeStatus` needs no provider and goes straight to the reading of the states.
  if (operation !== 'officeStatus') {
    const { provider } = data;
    if (!isOfficeConnectorId(provider)) throw new Error(UNKNOWN_CONNECTOR);
    const run = operations.get(operation);
    if (!run) throw new Error('未知的本地连接操作。');
    await run(provider, context, data);
  }
  return readOfficeConnectionStates(context.owner);
}
