/** Pictures from the cloud's models, paid from the points of the signed-in account. */
import { randomUUID } from 'node:crypto';
import {
  type ImageOrder,
  ImageRefusal,
  type ImageService,
  imageSizes,
  listImageModels,
  orderImage,
  UnconfirmedImageError,
  UNSENT_IMAGE,
} from '../../../agent-server/extensions/image/cloudImages.ts';
import { cutText } from '../../../shared/cutText.ts';
import { fetchAccountProfile } from '../../cloud/accountSession.ts';
import { accountSignal } from '../../cloud/accountSwitch.ts';
import { ServiceError } from '../../cloud/serviceClient.ts';
import { serviceOrigin } from '../../cloud/serviceOrigin.ts';
import { fetchDedicatedKey } from '../../cloud/signIn.ts';
import type { JsonObject } from '../../../shared/jsonObject.ts';
import { confirmWithin } from '../confirmWithin.ts';
import { type GeneratedMedia, LONGEST_PROMPT, type MediaGenerationResult } from './contracts.ts';
import { normalizeGeneratedPng } from './generatedPng.ts';

/**
 * Two minutes, used both as the limit of the box and for the check of the wall clock after it.
 */
const CONSENT_MS = 120_000;

/**
 * A `Map` finds nothing for inherited names such as "constructor", and takes a key of whatever
 * type the request holds.
 */
const sizeByAspect = new Map<unknown, string>(Object.entries(imageSizes));
const qualityLabels = new Map([
  ['low', '低'],
  ['medium', '中'],
  ['high', '高'],
]);

/** Controls besides tab and line breaks, and characters that hide or turn what is written. */
const UNSEEN = /(?![\t\n\r\x80-\x9f])\p{Cc}|[\u200b-\u200f\u202a-\u202e\u2066-\u2069]/u;

interface Orderer {
  accessToken: string;
  /** Fails once the account has changed or the window is gone. */
  assertActive: () => void;
  /** Ends what waits when the account changes. */
  signal: AbortSignal;
}

/**
 * The label is for the consent box alone; `generate` takes it off before the order is sent.
 */
interface Order extends ImageOrder {
  qualityLabel: string;
}

/**
 * Turns the untyped request into an order or refuses it, before the user is asked. The values used
 * come from the account's model list and the fixed tables, apart from the description.
 */
function readOrder(
  { kind, model, prompt, aspectRatio, quality }: JsonObject,
  models: readonly string[],
): Order {
  // Another kind than "image" matches no model, so it ends in the same refusal as an unknown
  // model.
  const chosen = models.find((id) => kind === 'image' && id === model);
  if (!chosen) throw new ImageRefusal('当前账号没有开通此图片模型，请刷新模型列表。');
  // An unseen character empties the text, which leads to the refusal below instead of being
  // removed silently.
  const text = typeof prompt === 'string' && !UNSEEN.test(prompt) ? prompt.trim() : '';
  // The length is taken before trimming: 4,000 letters with one blank after them count as 4,001
  // and are refused.
  if (!text || String(prompt).length > LONGEST_PROMPT) {
    throw new ImageRefusal('请填写有效的图片描述，最多 4,000 字。');
  }
  const size = sizeByAspect.get(aspectRatio);
  const qualityLabel = typeof quality === 'string' && qualityLabels.get(quality);
  if (!size || !qualityLabel) throw new ImageRefusal('请选择有效的图片比例及质量。');
  return { model: chosen, prompt: text, size, quality: String(quality), qualityLabel };
}

interface ChargedAccount {
  /** The team's id, or "personal". */
  team: string;
  label: string;
  balance: number;
}

/**
 * Finds out who pays. It runs before and after the consent, so that `prepareOrder` can compare the
 * two payers.
 */
async function resolveChargedAccount({
  accessToken,
  assertActive,
}: Orderer): Promise<ChargedAccount> {
  assertActive();
  const { balance, billing } = await fetchAccountProfile(accessToken);
  // Checked again because the account may have changed while the profile was on its way.
  assertActive();
  const isTeam = billing?.teamId && /^[\da-f-]{36}$/i.test(billing.teamId);
  // A `teamId` of null means the personal account. Anything else must be an id of 36 characters,
  // so an empty or malformed one is refused rather than taken as personal.
  if (!billing || billing.blocked || (billing.teamId !== null && !isTeam)) {
    throw new ImageRefusal('扣费账户不可用，请先检查企业成员资格和积分账户。');
  }
  if (balance <= 0) throw new ImageRefusal('当前扣费账户积分不足。');
  if (billing.teamId === null) return { team: 'personal', label: '个人积分', balance };
  // Line breaks and invisible characters become blanks; otherwise a team's name could add lines of
  // its own to the consent box.
  const name = cutText(billing.name.replaceAll(/[\p{Cc}\p{Cf}]/gu, ' '), 80);
  return { team: billing.teamId, label: `企业共享积分 · ${name}`, balance };
}

async function confirmOrder(
  order: Order,
  account: ChargedAccount,
  stopped: AbortSignal,
): Promise<void> {
  // Taken before the box opens, so that the whole wait counts: a yes after 120,001 ms is refused.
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
    stopped,
    CONSENT_MS,
  );
  if (!agreed) throw new ImageRefusal('已取消，未提交图片生成。');
  // A computer that slept meanwhile has stopped the box's own clock.
  if (Date.now() - openedAt > CONSENT_MS) {
    throw new ImageRefusal('确认已过期，未提交图片生成。');
  }
}

/**
 * The account is checked once more after the key has arrived, so a key fetched for an account that
 * has since changed is not used.
 */
async function openService({ accessToken, assertActive, signal }: Orderer): Promise<ImageService> {
  const key = await fetchDedicatedKey(accessToken);
  assertActive();
  return { origin: serviceOrigin, key, signal };
}

async function listModels(service: ImageService, { assertActive }: Orderer): Promise<string[]> {
  const models = await listImageModels(service);
  assertActive();
  return models;
}

/** Keeps the words of a failure that has its own. */
function failUnsent(error: unknown): never {
  throw error instanceof ImageRefusal ? error : new ImageRefusal(UNSENT_IMAGE);
}

/**
 * A 401 becomes a request to sign in again. Other failures go on to `failUnsent`, which may tell
 * the user that nothing was sent.
 */
function failBeforeConsent(error: unknown): never {
  const isSignedOut = error instanceof ServiceError && error.status === 401;
  if (isSignedOut) throw new ServiceError('请重新登录 Orvane。', 401);
  return failUnsent(error);
}

/** Nothing has been sent when this fails. */
async function prepareOrder(orderer: Orderer, request: JsonObject) {
  // The order of steps matters: the request is checked against the current models and the payer is
  // known before the box opens, so the user agrees to exactly what will be sent.
  const service = await openService(orderer);
  const order = readOrder(request, await listModels(service, orderer));
  const account = await resolveChargedAccount(orderer);
  await confirmOrder(order, account, orderer.signal);
  // The payer may have changed while the box was open. A failed lookup is turned into a refusal
  // here, so even a 401 at this point gets the unsent message.
  const { team } = await resolveChargedAccount(orderer).catch(failUnsent);
  if (team !== account.team) throw new ImageRefusal('扣费账户已变化，请重新确认。');
  return { service, order, team };
}

async function generate(orderer: Orderer, request: JsonObject): Promise<GeneratedMedia> {
  // The catch covers the preparation only. Failures of `orderImage` pass through unchanged, since
  // by then the order may have reached the service.
  const prepared = await prepareOrder(orderer, request).catch(failBeforeConsent);
  const { service, team, order } = prepared;
  const { qualityLabel: _shown, ...sent } = order;
  // The key is made anew for each order, and the team is the one that the user has just agreed to
  // charge.
  const { base64 } = await orderImage(service, sent, {
    'Idempotency-Key': `employee-image-${randomUUID()}`,
    'X-Orvane-Billing-Team': team,
  });
  const url = normalizeGeneratedPng(base64);
  // The service has already answered, so an unusable picture leaves the outcome unconfirmed;
  // calling it unsent would invite a second, charged order.
  if (!url) throw new UnconfirmedImageError();
  return { status: 'done', url };
}

/**
 * Shared by all accounts, unlike the guard in `mediaGeneration.ts`, which counts per owner. An
 * order of one account therefore also holds back another's.
 */
let isGenerating = false;

async function generateAlone(orderer: Orderer, request: JsonObject): Promise<GeneratedMedia> {
  if (isGenerating) throw new ImageRefusal('已有图片正在处理，请勿重复提交。');
  // Set before the first await, so that two calls cannot both get past the check; the `finally`
  // frees it after a failure too.
  isGenerating = true;
  try {
    return await generate(orderer, request);
  } finally {
    isGenerating = false;
  }
}

/** Lists the image models of the account, or has one of them make a picture. */
export async function generateCloudImage(
  accessToken: string,
  operation: string,
  request: JsonObject,
  isActive: () => boolean,
): Promise<MediaGenerationResult> {
  const assertActive = () => {
    if (!isActive()) throw new ImageRefusal('登录状态已变化，已停止当前操作。');
  };
  assertActive();
  if (!accessToken || !['catalog', 'generate'].includes(operation)) {
    throw new ImageRefusal('无法执行此图片操作。');
  }
  // The signal is taken once at the start and goes with the order through the consent box and the
  // image service.
  const orderer = { accessToken, assertActive, signal: accountSignal() };
  if (operation === 'generate') return generateAlone(orderer, request);
  // Listing sends no order, so its failures can be worded like those before the consent.
  const service = await openService(orderer).catch(failBeforeConsent);
  const models = await listModels(service, orderer).catch(failBeforeConsent);
  return { models: models.map((id) => ({ kind: 'image', id, label: id })) };
}
