/** The agent may look into the user's TikTok matrix; what it wants to post waits for a review. */
import { hash } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import {
  type MatrixAgentOperation,
  matrixAgentOperations,
} from '../../../shared/matrixOperations.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';

const SAME_REQUEST_MS = 300_000;

type Matrix = (payload: JsonObject) => Promise<unknown>;

const operations: Readonly<Record<string, MatrixAgentOperation>> = matrixAgentOperations;

const reviewTitles: Readonly<Record<string, string>> = {
  video_create: '智能体 · 视频发布申请',
  image_create: '智能体 · 图文发布申请',
};

async function requestReview(
  matrix: Matrix,
  { scope, reviews }: JsonObject,
  operation: string,
  payload: JsonObject,
): Promise<unknown> {
  const title = reviewTitles[operation];
  const message = '已提交审核申请，尚未发布。请由负责人在矩阵运营中核对账号、内容和排期。';
  // An agent that has missed the answer may ask again much later.
  const waiting = (Array.isArray(reviews) ? reviews : []).find(
    (review) =>
      isObject(review) &&
      review['state'] === 'pending' &&
      review['title'] === title &&
      isDeepStrictEqual(review['payload'], payload),
  );
  if (isObject(waiting)) return { review: { id: waiting['id'], state: 'pending' }, message };
  const period = Math.floor(Date.now() / SAME_REQUEST_MS);
  // A repeated call is the same request.
  const requestId = hash('sha256', JSON.stringify([scope, operation, payload, period]));
  const review = await matrix({ op: 'submit', scope, operation, payload, requestId, title });
  return { review, message };
}

export async function runMatrixAgentTool(
  matrix: Matrix,
  method: string,
  args: JsonObject,
): Promise<unknown> {
  const summary = await matrix({ op: 'summary' });
  const { scope, scopeName, active, used, limit, reviews } = isObject(summary) ? summary : {};
  if (method === 'matrix_accounts') {
    return {
      accounts: active ? [{ key: scope, name: scopeName, used, limit }] : [],
      message: active ? '矩阵账号可用' : '请先在矩阵运营中开通服务。',
    };
  }
  if (!active || typeof scope !== 'string' || !scope || args['account_key'] !== scope) {
    throw new Error('矩阵空间已变化，请重新确认。');
  }
  const operation = String(args['operation']);
  const payload = args['parameters'];
  if (!isObject(payload)) throw new Error('请核对矩阵参数。');
  const known = Object.hasOwn(operations, operation) && operations[operation];
  if (!known) throw new Error('智能体只能查询或申请发布。');
  return known.isRequest
    ? requestReview(matrix, { scope, reviews }, operation, payload)
    : matrix({ op: 'provider', scope, operation, payload });
}
