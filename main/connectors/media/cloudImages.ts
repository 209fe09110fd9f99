/** Pictures from the cloud's models, paid from the points of the signed-in account. */
import { randomUUID } from 'node:crypto';
import { fetchAccountProfile } from '../../cloud/accountSession.ts';
import { bearer, ServiceError } from '../../cloud/serviceClient.ts';
import { serviceOrigin } from '../../cloud/serviceOrigin.ts';
import { fetchDedicatedKey } from '../../cloud/signIn.ts';
import { isRecord, type JsonRecord } from '../../lib/checks.ts';
import { cutText } from '../../../shared/cutText.ts';
import { confirmWithin } from '../confirmWithin.ts';
import { readWithin } from '../outsideRequests.ts';
import {
  type GeneratedMedia,
  LONGEST_PROMPT,
  type MediaGenerationResult,
  type MediaModel,
} from './contracts.ts';
import { normalizeGeneratedPng } from './generatedPng.ts';

const LIST_TIMEOUT_MS = 15_000;
const LIST_LIMIT_BYTES = 2_097_152;
/** Models take their time, and to give up earlier would lose a picture that is paid for. */
const IMAGE_TIMEOUT_MS = 660_000;
const IMAGE_LIMIT_BYTES = 16_842_752;
const CONSENT_MS = 120_000;

/** Its text is shown to the user as it stands. */
class MediaGenerationError extends Error {}

/** Keeps the words of a failure that has its own. */
const failWith = (text: string) => (error: unknown) => {
  throw error instanceof MediaGenerationError ? error : new MediaGenerationError(text);
};

const UNSENT = '暂时无法核对图片模型或扣费账户，未提交生成。';
const UNCONFIRMED = '未能确认生图结果，请先核对积分记录，避免重复提交。';
const NO_POINTS = '当前扣费账户积分不足。';
const NOT_ALLOWED = '登录状态或图片模型权限已变化，请检查当前账号。';

/** The service has made and charged nothing. */
const refusals = new Map([
  [401, NOT_ALLOWED],
  [402, NO_POINTS],
  [403, NOT_ALLOWED],
  [409, '扣费账户变化或请求已受理，请核对积分记录。'],
]);

const sizeByAspect = new Map<unknown, string>([
  ['1:1', '1024x1024'],
  ['16:9', '1536x864'],
  ['9:16', '864x1536'],
]);
const qualityLabels = new Map<unknown, string>([
  ['low', '低'],
  ['medium', '中'],
  ['high', '高'],
]);

/** Controls besides tab and line breaks, and characters that hide or turn what is written. */
const UNSEEN = /(?![\t\n\r\x80-\x9f])\p{Cc}|[\u200b-\u200f\u202a-\u202e\u2066-\u2069]/u;

type Check = () => void;

async function readJson(reply: Response, limit: number, assertActive: Check): Promise<unknown> {
  const isJson = reply.headers.get('content-type')?.includes('application/json');
  const isShort = Number(reply.headers.get('content-length') ?? 0) <= limit;
  if (reply.ok && isJson && isShort) {
    const body = await readWithin(reply, limit, assertActive);
    if (body) return JSON.parse(body.toString('utf8'));
  }
  await reply.body?.cancel();
  throw new Error('The answer cannot be read.');
}

/** The catalogue's image models that the key may use. */
async function listImageModels(key: string, assertActive: Check): Promise<MediaModel[]> {
  const read = async (path: string, headers = {}) => {
    const signal = AbortSignal.timeout(LIST_TIMEOUT_MS);
    const request: RequestInit = { headers, cache: 'no-store', redirect: 'error', signal };
    return readJson(await fetch(serviceOrigin + path, request), LIST_LIMIT_BYTES, assertActive);
  };
  const [list, catalog] = await Promise.all([
    read('/v1/models', bearer(key)),
    read('/orvane/models/catalog.json'),
  ]);
  const usable = isRecord(list) ? list['data'] : null;
  const models = isRecord(catalog) && catalog['version'] === 1 ? catalog['models'] : null;
  if (!Array.isArray(usable) || !Array.isArray(models)) {
    throw new MediaGenerationError('未收到有效的 Orvane 模型清单。');
  }
  const usableIds = new Set(usable.filter(isRecord).map(({ id }) => id));
  const ids = models
    .filter(isRecord)
    .filter(({ kind }) => kind === 'image')
    .map(({ id }) => id)
    .filter((id): id is string => typeof id === 'string' && usableIds.has(id))
    .filter((id) => /^[a-z\d][\w.:/-]{0,149}$/i.test(id) && !id.includes(key));
  return [...new Set(ids)].map((id) => ({ kind: 'image', id, label: id }));
}

function readOrder(
  { kind, model, prompt, aspectRatio, quality }: JsonRecord,
  models: MediaModel[],
) {
  const chosen = models.find(({ id }) => kind === 'image' && id === model);
  if (!chosen) throw new MediaGenerationError('当前账号没有开通此图片模型，请刷新模型列表。');
  const text = typeof prompt === 'string' && !UNSEEN.test(prompt) ? prompt.trim() : '';
  if (!text || String(prompt).length > LONGEST_PROMPT) {
    throw new MediaGenerationError('请填写有效的图片描述，最多 4,000 字。');
  }
  const size = sizeByAspect.get(aspectRatio);
  const qualityLabel = qualityLabels.get(quality);
  if (!size || !qualityLabel) throw new MediaGenerationError('请选择有效的图片比例及质量。');
  return { model: chosen.id, prompt: text, size, quality, qualityLabel };
}
type Order = ReturnType<typeof readOrder>;

interface ChargedAccount {
  /** The team's id, or "personal". */
  team: string;
  label: string;
  balance: number;
}

async function resolveChargedAccount(
  accessToken: string,
  assertActive: Check,
): Promise<ChargedAccount> {
  assertActive();
  const { balance, billing } = await fetchAccountProfile(accessToken);
  assertActive();
  const isTeam = billing?.teamId && /^[\da-f-]{36}$/i.test(billing.teamId);
  if (!billing || billing.blocked || (billing.teamId !== null && !isTeam)) {
    throw new MediaGenerationError('扣费账户不可用，请先检查企业成员资格和积分账户。');
  }
  if (balance <= 0) throw new MediaGenerationError(NO_POINTS);
  if (billing.teamId === null) return { team: 'personal', label: '个人积分', balance };
  const name = cutText(billing.name.replaceAll(/[\p{Cc}\p{Cf}]/gu, ' '), 80);
  return { team: billing.teamId, label: `企业共享积分 · ${name}`, balance };
}

async function confirmOrder(order: Order, account: ChargedAccount): Promise<void> {
  const openedAt = Date.now();
  const agreed = await confirmWithin(
    {
      title: 'Orvane · 图片生成',
      message: '确认生成一张图片并扣除积分？',
      detail: [
        `扣费账户：${account.label}（余额 ${account.balance} 积分）`,
        '按 Orvane 当前模型价格、倍率和实际用量结算。图片描述将发送至所选模型。',
        `模型：${order.model}`,
        `尺寸：${order.size} · 质量：${order.qualityLabel} · 数量：1 张`,
        '图片描述：',
        order.prompt,
      ].join('\n'),
      agree: '确认生成',
    },
    undefined,
    CONSENT_MS,
  );
  if (!agreed) throw new MediaGenerationError('已取消，未提交图片生成。');
  // A computer that slept meanwhile has stopped the box's own clock.
  if (Date.now() - openedAt > CONSENT_MS) {
    throw new MediaGenerationError('确认已过期，未提交图片生成。');
  }
}

function readPicture(answer: unknown): GeneratedMedia {
  const isMade = isRecord(answer) && !answer['error'] && answer['status'] !== 'failed';
  const entries = isMade ? answer['data'] : null;
  const [entry, ...others]: unknown[] = Array.isArray(entries) ? entries : [];
  const url =
    isRecord(entry) && others.length === 0 ? normalizeGeneratedPng(entry['b64_json']) : null;
  if (!url) throw new Error('The answer is no single picture.');
  return { status: 'done', url };
}

interface ConfirmedOrder {
  key: string;
  order: Order;
  team: string;
}

async function listModels(accessToken: string, assertActive: Check) {
  const key = await fetchDedicatedKey(accessToken);
  assertActive();
  const models = await listImageModels(key, assertActive);
  assertActive();
  return { key, models };
}

/** Nothing has been sent when this fails. */
async function prepareOrder(
  accessToken: string,
  request: JsonRecord,
  assertActive: Check,
): Promise<ConfirmedOrder> {
  const { key, models } = await listModels(accessToken, assertActive);
  const order = readOrder(request, models);
  const account = await resolveChargedAccount(accessToken, assertActive);
  await confirmOrder(order, account);
  const { team } = await resolveChargedAccount(accessToken, assertActive).catch(failWith(UNSENT));
  if (team !== account.team) throw new MediaGenerationError('扣费账户已变化，请重新确认。');
  return { key, order, team };
}

function failUnsent(error: unknown): never {
  const isSignedOut = error instanceof ServiceError && error.status === 401;
  if (isSignedOut) throw new ServiceError('请重新登录 Orvane。', 401);
  return failWith(UNSENT)(error);
}

async function send({ key, order, team }: ConfirmedOrder): Promise<Response> {
  const { model, prompt, size, quality } = order;
  const picture = { model, prompt, size, quality, n: 1 };
  return fetch(`${serviceOrigin}/v1/images/generations`, {
    method: 'POST',
    headers: {
      ...bearer(key),
      'Content-Type': 'application/json',
      'Idempotency-Key': `employee-image-${randomUUID()}`,
      'X-Orvane-Billing-Team': team,
    },
    body: JSON.stringify({ ...picture, output_format: 'png', response_format: 'b64_json' }),
    cache: 'no-store',
    redirect: 'error',
    signal: AbortSignal.timeout(IMAGE_TIMEOUT_MS),
  });
}

/** The order goes out once, whatever happens, since each may cost points. */
async function submit(order: ConfirmedOrder, isActive: () => boolean): Promise<GeneratedMedia> {
  const assertActive = () => {
    if (!isActive()) throw new Error('Nobody waits for the picture any more.');
  };
  try {
    const reply = await send(order);
    const refusal = refusals.get(reply.status);
    if (refusal) {
      await reply.body?.cancel();
      throw new MediaGenerationError(refusal);
    }
    const answer = await readJson(reply, IMAGE_LIMIT_BYTES, assertActive);
    assertActive();
    return readPicture(answer);
  } catch (error) {
    return failWith(UNCONFIRMED)(error);
  }
}

let isGenerating = false;

/** Lists the image models of the account, or has one of them make a picture. */
export async function generateCloudImage(
  accessToken: string,
  operation: string,
  request: JsonRecord,
  isActive: () => boolean,
): Promise<MediaGenerationResult> {
  const assertActive = () => {
    if (!isActive()) throw new MediaGenerationError('登录状态已变化，已停止当前操作。');
  };
  assertActive();
  if (!accessToken || !['catalog', 'generate'].includes(operation)) {
    throw new MediaGenerationError('无法执行此图片操作。');
  }
  if (operation === 'catalog') {
    const { models } = await listModels(accessToken, assertActive).catch(failUnsent);
    return { models };
  }
  if (isGenerating) throw new MediaGenerationError('已有图片正在处理，请勿重复提交。');
  isGenerating = true;
  try {
    const confirmed = await prepareOrder(accessToken, request, assertActive).catch(failUnsent);
    return await submit(confirmed, isActive);
  } finally {
    isGenerating = false;
  }
}
