/*
 * Answers a window's workbench request, by a local route or by passing it to the service, and
 * turns what is thrown into an error result. The first local route that fits takes the request.
 * Owner work runs directly in the owner's context, while session work, and a request without a
 * route, first gets a token and a confirmed profile. The account revision noted in the call is
 * compared again after the work, so that a result is not handed over once the account has changed.
 */
import { ownerIdOf, type WorkbenchResult } from '../../../shared/account.ts';
import { knownProfile, withAccountSession } from '../accountSession.ts';
import { AccountChangedError, accountRevision, assertAccountRevision } from '../accountSwitch.ts';
import { cachedProfile, ownerContext, verifySignedInUser } from '../owner.ts';
import { hasActiveShares } from '../phone/linkState.ts';
import { ServiceError, workbenchRequest } from '../serviceClient.ts';
import type { SessionCall, SessionRoute, WorkbenchCall } from './calls.ts';
import { localRoutes } from './localRoutes.ts';

type SessionWork = Omit<SessionRoute, 'area' | 'needs'>;

/**
 * Stands in for a route when no local row fits.
 */
const toService: SessionWork = {
  isPassedOn: true,
  run: ({ area, operation, payload, remote }) => remote(area, operation, payload),
};

const messageOf = (error: unknown) => (error instanceof Error ? error.message : '');

function assertCurrent({ caller, revision }: WorkbenchCall): void {
  caller.assertAuthorized();
  assertAccountRevision(revision);
}

/**
 * A passed-on request is content with the profile already known for this token, provided that it
 * bears the user name of the call. Any other work, or a different name, goes through
 * `verifySignedInUser`.
 */
async function confirmUser(
  call: WorkbenchCall,
  token: string,
  { isPassedOn }: SessionWork,
): Promise<SessionCall> {
  const { caller, username, revision } = call;
  const known = isPassedOn && knownProfile(token);
  const profile =
    known?.username === username
      ? known
      : await verifySignedInUser(caller, username, revision, token);
  const assertActive = () => assertCurrent(call);
  const remote: SessionCall['remote'] = async (area, action, data) => {
    // Checked before each request, not just once, since a route may work for a long time between
    // two of them.
    assertActive();
    return workbenchRequest(token, profile.username, area, action, data);
  };
  return { ...call, token, profile, owner: ownerIdOf(profile), assertActive, remote };
}

async function runWithSession(call: WorkbenchCall, work: SessionWork) {
  const { run, failure } = work;
  const answer = await withAccountSession(async (token): Promise<WorkbenchResult> => {
    const confirmed = await confirmUser(call, token, work);
    // Only `run` stands inside the `try`. With a `failure` text its error becomes a normal answer
    // here, so `withAccountSession` sees no 401 to repeat. A 401 from `confirmUser` still gets
    // through to it, before any work has been done.
    try {
      return { result: await run(confirmed) };
    } catch (error) {
      if (failure === undefined) throw error;
      return { error: messageOf(error) || failure };
    }
  });
  assertCurrent(call);
  return answer ?? { error: '请重新登录 Orvane。', status: 401 };
}

async function route(call: WorkbenchCall): Promise<WorkbenchResult> {
  const local = localRoutes.find(
    ({ area, operations }) => area === call.area && (operations?.includes(call.operation) ?? true),
  );
  // A missing row has no `needs` either, so it takes this branch together with the session rows.
  if (local?.needs !== 'owner') return runWithSession(call, local ?? toService);
  const context = ownerContext(call.revision, call.username);
  const result = await local.run({ ...call, ...context });
  context.assertActive();
  return { result };
}

/** Windows ask these by themselves and without a user name, also on computers that share nothing. */
function isPhoneLinkPoll({ operation, payload }: WorkbenchCall): boolean {
  return (
    operation === 'mobile-link' && (payload['op'] === 'claim' || payload['op'] === 'auto-state')
  );
}

/**
 * Fills in the user name that these requests lack, from the cached profile. Without a profile or
 * an active share the answer is an empty result and no route runs.
 */
async function routePhoneLinkPoll(call: WorkbenchCall): Promise<WorkbenchResult> {
  const profile = cachedProfile();
  return profile && (await hasActiveShares())
    ? route({ ...call, username: profile.username })
    : { result: {} };
}

/**
 * For `run`, a lost connection does not prove that the task has stopped, so the text asks the user
 * to check the usage record before trying again.
 */
function failureText({ area, operation }: WorkbenchCall, error: unknown): string {
  const isWorded = error instanceof ServiceError || error instanceof AccountChangedError;
  if (isWorded || area === 'publishing') return messageOf(error) || '渠道请求未成功';
  return operation === 'run'
    ? '连接中断，任务可能仍在执行。请核对用量记录后再重试。'
    : '连接失败，请刷新后检查操作结果。';
}

function describeFailure(call: WorkbenchCall, error: unknown): WorkbenchResult {
  // Comes before the error itself is looked at, since after a switch that error may be no more
  // than a result of the switch.
  if (call.revision !== accountRevision()) {
    return { error: new AccountChangedError().message, status: 403 };
  }
  const text = failureText(call, error);
  if (call.operation !== 'phone-chat') return { error: text };
  // Phone chat also gets a status: a `ServiceError` 400 stays 400, a changed account gives 403,
  // and 0 stands for an error without a status.
  if (error instanceof ServiceError) return { error: text, status: error.status };
  return { error: text, status: error instanceof AccountChangedError ? 403 : 0 };
}

/** Serves a request here or by the service. Whatever goes wrong is answered, not thrown. */
export async function runWorkbenchCall(call: WorkbenchCall): Promise<WorkbenchResult> {
  try {
    return await (isPhoneLinkPoll(call) ? routePhoneLinkPoll(call) : route(call));
  } catch (error) {
    return describeFailure(call, error);
  }
}
