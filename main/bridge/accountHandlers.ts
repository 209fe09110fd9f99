import { setTimeout as sleep } from 'node:timers/promises';
import { app } from 'electron';
import type {
  AccessDefault,
  AccountProfile,
  SignInSummary,
  WorkbenchResult,
} from '../../shared/account.ts';
import { searchKnowledge } from '../agent-host/knowledge/knowledgeCentre.ts';
import { discardUnsavedEdits, mayDiscardEdits } from '../app/unsavedEdits.ts';
import { applyAccessDefault } from '../agent-host/providerFiles.ts';
import { onPageReset } from '../app/chatWindowRegistry.ts';
import {
  enqueueSessionWrite,
  fetchAccountProfile,
  hasSessionFile,
  logoutLocally,
  readDeviceId,
  saveSession,
  signOutOfService,
  UnreadableSessionError,
  withAccountSession,
} from '../cloud/accountSession.ts';
import {
  AccountChangedError,
  accountRevision,
  assertAccountRevision,
  onAccountSwitch,
  switchAccount,
} from '../cloud/accountSwitch.ts';
import { fetchModelHealth, fetchModelPrices } from '../cloud/modelCatalogs.ts';
import { readProfile } from '../cloud/owner.ts';
import { ServiceError, workbenchRequest } from '../cloud/serviceClient.ts';
import {
  fetchCaptcha,
  listAccountChatModels,
  type SignInResult,
  signInWithPassword,
} from '../cloud/signIn.ts';
import { weChatBinding } from '../cloud/weChatBinding.ts';
import { WeChatLoginAttempts } from '../cloud/weChatLogins.ts';
import { dropForeignSorvelBinding } from '../connectors/sorvel/connection.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { broadcastEvent } from './events.ts';
import type { SomeOperations } from './serve.ts';

const weChatLogins = new WeChatLoginAttempts(commitAccountSession);
onPageReset((windowId) => weChatLogins.cancel(windowId));
onPageReset(weChatBinding.cancel);
onAccountSwitch(weChatBinding.cancelAll);

/** The account whose access mode holds; known after a first question or a sign-in. */
let accessOwner: string | undefined;
onAccountSwitch((newOwner) => {
  accessOwner = newOwner;
  broadcastEvent('orvane-access-changed', []);
});

/** The only way in: stores the session and hands the computer over to its account. */
async function commitAccountSession(
  result: SignInResult,
  signal?: AbortSignal,
): Promise<SignInSummary> {
  const { session, storageId, ...summary } = result;
  await enqueueSessionWrite(async () => {
    signal?.throwIfAborted();
    await dropForeignSorvelBinding(storageId);
    signal?.throwIfAborted();
    await saveSession({ ...session, owner: storageId });
    weChatLogins.cancelAll();
    switchAccount(storageId);
  });
  return summary;
}

/** How long the application waits for the service's word on a session before it opens. */
const SESSION_CHECK_LIMIT_MS = 2_000;

function hasSession(): Promise<boolean> {
  return Promise.race([
    checkSession(),
    sleep(SESSION_CHECK_LIMIT_MS, undefined, { ref: false }).then(hasSessionFile),
  ]);
}

async function checkSession(): Promise<boolean> {
  try {
    return (await withAccountSession(fetchAccountProfile)) !== null;
  } catch (error) {
    if (error instanceof UnreadableSessionError) return false;
    if (error instanceof ServiceError && error.status === 401) return false;
    // Without the service nobody can tell; the application still opens.
    return hasSessionFile();
  }
}

async function logout(username: string): Promise<{ error?: string }> {
  weChatLogins.cancelAll();
  weChatBinding.cancelAll();
  let lastToken = '';
  try {
    await withAccountSession(async (token) => {
      lastToken = token;
      await signOutOfService(token, username);
    }).catch((error: unknown) => {
      // A session that the service has ended already is left only on this computer.
      if (!(error instanceof ServiceError && error.status === 401)) throw error;
    });
    if (lastToken) await logoutLocally(lastToken);
    return {};
  } catch {
    return { error: '退出未成功，请检查网络并重试。' };
  }
}

/** Answers a cloud request as data: a window never gets an exception for a refusal. */
export async function asResult(
  request: (token: string) => Promise<unknown>,
  failure: string,
): Promise<WorkbenchResult> {
  const revision = accountRevision();
  try {
    const answer = await withAccountSession(async (token) => ({ result: await request(token) }));
    // A sign-in with another account meanwhile: its windows must not get this one's data.
    if (answer) assertAccountRevision(revision);
    return answer ?? { error: '请重新登录' };
  } catch (error) {
    if (error instanceof AccountChangedError) return { error: error.message, status: 403 };
    return { error: error instanceof ServiceError ? error.message : failure };
  }
}

const profileOperations = new Set([
  'get',
  'usage-count',
  'welcome',
  'feedback-chunk',
  'feedback-send',
  'save',
  'password',
  'phone/save',
  'phone/request',
  'phone/send',
  'phone/verify',
]);

const PROFILE_FAILURE = '连接中断，请重新核对资料';

async function requestProfile(
  windowId: number,
  username: string,
  operation: string,
  data: unknown,
): Promise<WorkbenchResult> {
  if (operation === 'bind-cancel') {
    weChatBinding.cancel(windowId);
    return { result: {} };
  }
  if (weChatBinding.operations.has(operation)) {
    return asResult(async (accessToken) => {
      const deviceId = await readDeviceId();
      return weChatBinding.run(windowId, username, operation, { accessToken, deviceId });
    }, PROFILE_FAILURE);
  }
  if (!profileOperations.has(operation) || !isObject(data)) return { error: '操作无效' };
  let lastToken = '';
  const answer = await asResult((token) => {
    lastToken = token;
    return workbenchRequest(token, username, 'profile', operation, data);
  }, PROFILE_FAILURE);
  // An earlier sign-out would count as a change of account during the request.
  if (isObject(answer.result) && answer.result['reauth']) await logoutLocally(lastToken);
  return answer;
}

async function requestModelSettings(operation: unknown, data: unknown): Promise<WorkbenchResult> {
  if ((operation !== 'list' && operation !== 'save') || !isObject(data)) {
    return { error: '模型设置请求无效' };
  }
  return asResult(async (token) => {
    const { username } = await fetchAccountProfile(token);
    return workbenchRequest(token, username, 'model-options', operation, data);
  }, '模型设置暂不可用，请稍后重试');
}

async function readAccessOwner(revision: number): Promise<string | undefined> {
  if (accessOwner === undefined) {
    const profile: AccountProfile | null = await withAccountSession(fetchAccountProfile);
    assertAccountRevision(revision);
    accessOwner = profile?.storageId;
  }
  return accessOwner;
}

export const accountHandlers = {
  orvaneHasSession: hasSession,
  orvaneCaptcha: fetchCaptcha,
  orvaneSignIn: async ({ window }, username, password, captcha) => {
    weChatLogins.cancel(window.id);
    if (typeof username !== 'string' || typeof password !== 'string' || !isObject(captcha)) {
      throw new Error('请输入账号和密码');
    }
    const challenge = { id: String(captcha.id), answer: String(captcha.answer) };
    const deviceId = await readDeviceId();
    return commitAccountSession(await signInWithPassword(username, password, challenge, deviceId));
  },
  orvaneWeChatStart: async ({ window }) => weChatLogins.start(window.id, await readDeviceId()),
  orvaneWeChatPoll: ({ window }, register) => weChatLogins.poll(window.id, register === true),
  orvaneWeChatCancel: ({ window }) => weChatLogins.cancel(window.id),
  orvaneGetProfile: readProfile,
  orvaneLogout: async (_caller, username) => {
    // The program restarts afterwards, and then it would be too late to ask.
    if (!(await mayDiscardEdits())) return { error: '请先保存正在编辑的文件。' };
    const answer = await logout(username);
    if (answer.error === undefined) discardUnsavedEdits();
    return answer;
  },
  orvaneProfile: ({ window }, username, operation, data) =>
    requestProfile(window.id, username, operation, data),
  orvaneGetChatModels: async () => {
    const revision = accountRevision();
    const models = await withAccountSession(listAccountChatModels);
    assertAccountRevision(revision);
    return models;
  },
  orvaneModelSettings: (_caller, operation, data) => requestModelSettings(operation, data ?? {}),
  orvaneKnowledgeSearch: (_caller, keyword) => searchKnowledge(keyword),
  orvaneGetModelPrices: fetchModelPrices,
  orvaneGetModelHealth: fetchModelHealth,

  accessDefault: async ({ page }, revision, mode, projectDirectory) => {
    const current = accountRevision();
    const owner = await readAccessOwner(current);
    if (owner === undefined || (mode && revision !== current)) return null;
    const userData = app.getPath('userData');
    const approval = await applyAccessDefault(userData, owner, mode, projectDirectory);
    if (mode) broadcastEvent('orvane-access-changed', [], page);
    const answer: AccessDefault = { revision: current, approval };
    return answer;
  },
} satisfies SomeOperations;
