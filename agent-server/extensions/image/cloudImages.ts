import { z } from 'zod';
import { patientFetch } from './patientFetch.ts';

const LIST_LIMIT_MS = 15_000;
const LIST_LIMIT_BYTES = 2_097_152;
/** Longer than other tools may take: to give up earlier would lose a picture that is paid for. */
const IMAGE_LIMIT_MS = 660_000;
const IMAGE_LIMIT_BYTES = 16_842_752;

/** The user reads this when something fails before the order. */
export const UNSENT_IMAGE = '暂时无法核对图片模型或扣费账户，未提交生成。';
const NOT_ALLOWED = '登录状态或图片模型权限已变化，请检查当前账号。';
/** Answers by which the service says that it has made nothing. */
const refusals = new Map([
  [401, NOT_ALLOWED],
  [402, '当前扣费账户积分不足。'],
  [403, NOT_ALLOWED],
  [409, '扣费账户变化或请求已受理，请核对积分记录。'],
]);

/** Nothing has been made or charged. Its text is for the user. */
export class ImageRefusal extends Error {}

/** The order has left, and nobody knows whether it was charged. */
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

export interface ImageOrder {
  model: string;
  prompt: string;
  size: string;
  quality: string;
}

const modelList = z.object({ data: z.array(z.looseObject({})) });
const modelCatalog = z.object({
  version: z.literal(1),
  models: z.array(z.looseObject({})),
});
const imageAnswer = z.object({
  id: z.unknown().optional(),
  error: z.null().optional(),
  status: z
    .unknown()
    .refine((status) => status !== 'failed')
    .optional(),
  data: z.tuple([z.object({ b64_json: z.string() })]),
});

async function readJson(reply: Response, limitBytes: number): Promise<unknown> {
  const isJson = reply.headers.get('content-type')?.includes('application/json');
  const isShort = Number(reply.headers.get('content-length') ?? 0) <= limitBytes;
  const refusal = refusals.get(reply.status);
  if (!reply.ok || !isJson || !isShort) {
    await reply.body?.cancel();
    throw refusal ? new ImageRefusal(refusal) : new Error(`No usable answer, HTTP ${reply.status}`);
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of reply.body ?? []) {
    size += chunk.length;
    if (size > limitBytes) throw new Error('The answer is too long.');
    chunks.push(chunk);
  }
  return JSON.parse(Buffer.concat(chunks).toString('utf8'));
}

const endOf = ({ signal }: ImageService, limitMs: number) =>
  AbortSignal.any([signal, AbortSignal.timeout(limitMs)]);

/** The ids of the catalogue's image models that this key may use, in the catalogue's order. */
export async function listImageModels(service: ImageService): Promise<string[]> {
  const { origin, key } = service;
  const read = async (path: string, headers = {}) => {
    const signal = endOf(service, LIST_LIMIT_MS);
    const request: RequestInit = { headers, cache: 'no-store', redirect: 'error', signal };
    return readJson(await fetch(origin + path, request), LIST_LIMIT_BYTES);
  };
  const [list, catalog] = await Promise.all([
    read('/v1/models', { Authorization: `Bearer ${key}` }),
    read('/orvane/models/catalog.json'),
  ]);
  const [usable, known] = [modelList.safeParse(list), modelCatalog.safeParse(catalog)];
  if (!usable.success || !known.success) throw new ImageRefusal('未收到有效的 Orvane 模型清单。');
  const usableIds = new Set(usable.data.data.map(({ id }) => id));
  const ids = known.data.models
    .filter(({ id, kind }) => kind === 'image' && usableIds.has(id))
    .map(({ id }) => String(id))
    .filter((id) => /^[a-z\d][\w.:/-]{0,149}$/i.test(id) && !id.includes(key));
  return [...new Set(ids)];
}

/** Has one picture made. The order costs points, so it is sent once, whatever happens. */
export async function orderImage(
  service: ImageService,
  order: ImageOrder,
  headers: Record<string, string>,
): Promise<{ base64: string; requestId: unknown }> {
  try {
    const reply = await patientFetch(`${service.origin}/v1/images/generations`, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${service.key}`,
        'Content-Type': 'application/json',
        ...headers,
      },
      body: JSON.stringify({ ...order, n: 1, output_format: 'png', response_format: 'b64_json' }),
      signal: endOf(service, IMAGE_LIMIT_MS),
    });
    const { id, data } = imageAnswer.parse(await readJson(reply, IMAGE_LIMIT_BYTES));
    return { base64: data[0].b64_json, requestId: reply.headers.get('x-orvane-request-id') ?? id };
  } catch (error) {
    throw error instanceof ImageRefusal ? error : new UnconfirmedImageError();
  }
}

export const imageSizes = { '1:1': '1024x1024', '16:9': '1536x864', '9:16': '864x1536' };
