/*
 * Answers one matrix call: opens the caller's space, then gives its summary or looks the operation
 * up in a map and runs it. Some operations are wrapped so that they first need a plan in force,
 * and channel calls go through a second lookup under provider. Handlers share the opened space and
 * change it in place, and a broken rule ends the call by throwing a Refusal.
 */
import { secondsOf } from '../commerce/orders.ts';
import { type Data, Refusal, type Service, textOf } from '../contract.ts';
import { quotaOf } from '../enterprise/billing.ts';
import { qrPicture } from '../pictures.ts';
import { type Account, QUOTA_PER_POINT } from '../state.ts';
import { channelOperations } from './channel.ts';
import { buyPlan, orderRecord, plans, standingOf } from './plans.ts';
import { approveRequest, fileRequest, rejectRequest, resolveRequest } from './requests.ts';
import type { MatrixRequest } from './records.ts';
import { checkManager, type OpenSpace, openSpace } from './spaces.ts';

const QR_LIFE_S = 180;

type Operation = (service: Service, open: OpenSpace, data: Data) => unknown;

/**
 * Whatever the rest pattern keeps goes to the client, so a field added to MatrixRequest shows up
 * in the summary unless it is named here.
 */
function reviewRecord({ requestId: _once, operation: _operation, ...review }: MatrixRequest) {
  return review;
}

function summaryOf(service: Service, open: OpenSpace) {
  const { scope, name, canManage, space, billing } = open;
  const { orders, periods, period, used } = standingOf(service, open);
  return {
    scope,
    scopeName: name,
    configured: space.configured,
    active: period !== undefined,
    canManage,
    boundCount: space.accounts.length,
    code: space.code,
    used: used.size,
    limit: period?.accounts ?? 0,
    capacity: period?.accounts ?? 0,
    expiresAt: period?.until,
    balance: quotaOf(billing) / QUOTA_PER_POINT,
    plans: space.configured ? plans : [],
    orders: orders.map((order) => orderRecord(order, periods)),
    reviews: space.requests.map(reviewRecord),
  };
}

function issueAuthorisation(service: Service, open: OpenSpace) {
  checkManager(open);
  const expiresAt = secondsOf(service) + QR_LIFE_S;
  if (!open.space.configured) return { expiresAt };
  const picture = qrPicture('ORVANE DEMO – 演示授权').toString('base64');
  return { qr: `data:image/png;base64,${picture}`, expiresAt };
}

/** What needs a plan in force. */
const active =
  (run: Operation): Operation =>
  (service, open, data) => {
    // Looked up at each call, so a plan that has run out blocks the very next one. Buying must
    // stay unwrapped, or a space without a plan could never get one.
    if (!standingOf(service, open).period) throw new Refusal(403, '当前空间没有有效的矩阵套餐。');
    return run(service, open, data);
  };

const operations = new Map<string, Operation>([
  ['qr', issueAuthorisation],
  ['buy', buyPlan],
  ['submit', active(fileRequest)],
  ['approve', active(approveRequest)],
  ['reject', rejectRequest],
  ['resolve', resolveRequest],
  [
    'provider',
    active((service, open, { operation, payload }) => {
      const run = channelOperations.get(textOf(operation));
      if (!run) throw new Refusal(400, '演示服务未提供此操作。');
      // The shallow copy keeps a handler from replacing fields of the caller's payload, and turns
      // a missing payload into {}.
      return run(service, open, { ...(payload as Data) });
    }),
  ],
]);

/** Every operation but the summary names the space that it is for, so that none reaches another. */
export function runMatrix(service: Service, account: Account, { op, ...data }: Data) {
  const open = openSpace(service, account);
  // Comes before the scope check because this is where a client learns the scope.
  if (op === 'summary') return summaryOf(service, open);
  const run = operations.get(textOf(op));
  if (!run) throw new Refusal(400, '演示服务未提供此操作。');
  if (data['scope'] !== open.scope) throw new Refusal(403, '工作空间已变化，请刷新后重试。');
  return run(service, open, data);
}
