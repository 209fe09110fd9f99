import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { pictureType } from '../developer/pictures.ts';

const LIST_LIMIT_MS = 15_000;
const LIST_LIMIT_BYTES = 2_097_152;
/** Longer than other tools may take: to give up earlier would lose a picture that is paid for. */
const IMAGE_LIMIT_MS = 660_000;
const IMAGE_LIMIT_BYTES = 16_842_752;

const NOT_ALLOWED = '登录状态或图片模型权限已变化，请检查当前账号。';
const refusals = new Map([
  [401, NOT_ALLOWED],
  [402, '当前扣费账户积分不足。'],
  [403, NOT_ALLOWED],
  [409, '扣费账户变化或请求已受理，请核对积分记录。'],
]);

/** The service said no and charged nothing. */
class Refusal extends Error {}

/** The request has left, and nobody knows whether it was charged. */
export class UnconfirmedImageError extends Error {
  constructor() {
    super('未能确认生图结果，请先核对积分记录，避免重复提交。');
  }
}

export interface ImageService {
  origin: string;
  key: string;
  signal: AbortSignal;
}

export interface ImageRequest {
  prompt: string;
  size: string;
  quality: string;
}

const modelList = z.object({ data: z.array(z.object({ id: z.unknown() })) });
const modelCatalog = z.object({
  version: z.literal(1),
  models: z.array(z.looseObject({})),
});
const imageAnswer = z.object({
  id: z.unknown().optional(),
  data: z.tuple([z.object({ b64_json: z.string() })]),
});

async function send(
  { origin, signal }: ImageService,
  path: string,
  limitMs: number,
  request: RequestInit = {},
): Promise<Response> {
  const ended = AbortSignal.any([signal, AbortSignal.timeout(limitMs)]);
  const reply = await fetch(origin + path, { ...request, redirect: 'error', signal: ended });
  if (reply.ok) return reply;
  await reply.body?.cancel();
  const refusal = refusals.get(reply.status);
  throw refusal ? new Refusal(refusal) : new Error(`HTTP ${reply.status}`);
}

async function readJson({ body }: Response, limitBytes: number): Promise<unknown> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > limitBytes) throw new Error('The answer is too long.');
    chunks.push(chunk);
  }
  return JSON.parse(Buffer.concat(chunks).toString('utf8'));
}

/** The first image model of the catalogue that this key may use. */
async function chooseModel(service: ImageService): Promise<unknown> {
  const read = async (path: string, headers = {}) =>
    readJson(await send(service, path, LIST_LIMIT_MS, { headers }), LIST_LIMIT_BYTES);
  const [list, catalog] = await Promise.all([
    read('/v1/models', { Authorization: `Bearer ${service.key}` }),
    read('/orvane/models/catalog.json'),
  ]);
  const usable = new Set(modelList.parse(list).data.map(({ id }) => id));
  const { models } = modelCatalog.parse(catalog);
  const model = models.find(({ id, kind }) => kind === 'image' && usable.has(id));
  if (!model) throw new Refusal('当前账号没有开通图片模型。');
  return model['id'];
}

async function submit(service: ImageService, body: object) {
  const reply = await send(service, '/v1/images/generations', IMAGE_LIMIT_MS, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${service.key}`,
      'Content-Type': 'application/json',
      'Idempotency-Key': `agent-image-${randomUUID()}`,
    },
    body: JSON.stringify({ ...body, n: 1, output_format: 'png', response_format: 'b64_json' }),
  });
  const { id, data } = imageAnswer.parse(await readJson(reply, IMAGE_LIMIT_BYTES));
  const png = Buffer.from(data[0].b64_json, 'base64');
  if (pictureType(png) !== 'image/png') throw new Error('The answer is no picture.');
  return { png, requestId: reply.headers.get('x-orvane-request-id') ?? id };
}

/** Has one picture made. The request costs points, so it is sent once, whatever happens. */
export async function generateImage(service: ImageService, request: ImageRequest) {
  const model = await chooseModel(service).catch((error: unknown) => {
    if (error instanceof Refusal) throw error;
    throw new Error('暂时无法核对图片模型或扣费账户，未提交生成。', { cause: error });
  });
  return submit(service, { model, ...request }).catch((error: unknown) => {
    throw error instanceof Refusal ? error : new UnconfirmedImageError();
  });
}
