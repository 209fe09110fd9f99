/*
 * Answers image orders with a locally made picture and charges for them as for a model call.
 * readOrder turns the request body into checked values or refuses it. After that the key, the
 * payer and the balance are checked in turn, and only then is the picture drawn, the key noted and
 * the account charged, so a refused order costs nothing and its key can be used again. The noted
 * keys live in memory, for one call of imageRoutes.
 */
import { hash, randomUUID } from 'node:crypto';
import { modelsOf } from './catalogs.ts';
import { type CloudRequest, Refusal, type Route, type Service, textOf } from './contract.ts';
import { billingOf, chargeCall, checkBilling } from './enterprise/billing.ts';
import { demoPicture } from './pictures.ts';

const SIZES = ['1024x1024', '1536x864', '864x1536'];
/** These are one, two and four points. */
const quotaByQuality = new Map([
  ['low', 5_000],
  ['medium', 10_000],
  ['high', 20_000],
]);

function readOrder(service: Service, { body }: CloudRequest) {
  const [model, prompt, size] = [body['model'], body['prompt'], body['size']].map(textOf);
  // The model must be in the catalogue of this service and also be an image model; a known model
  // of another kind is refused too.
  if (!model || !modelsOf(service).some(({ id, kind }) => id === model && kind === 'image')) {
    throw new Refusal(403, '没有开通这个图片模型。', 'model_not_found');
  }
  const quota = quotaByQuality.get(textOf(body['quality']));
  // A prompt of mere spaces counts as missing, an unknown quality has no price and fails here, and
  // `n` must be the number 1, not the text "1".
  if (!prompt?.trim() || !size || !SIZES.includes(size) || !quota || body['n'] !== 1) {
    throw new Refusal(400, '图片描述、尺寸、质量或数量无效。');
  }
  // `1536x864` gives 1536 and 864. The zeros are never used, since the size is one of SIZES by
  // now.
  const [width = 0, height = 0] = size.split('x').map(Number);
  return { model, prompt, width, height, quota };
}

/** The picture has the size that was asked for, and says that it is a demonstration. */
export function imageRoutes(service: Service): Route[] {
  const accepted = new Set<string>();

  function answer(request: CloudRequest) {
    const { account, token, headers } = request;
    const { model, prompt, width, height, quota } = readOrder(service, request);
    const key = textOf(headers['idempotency-key']);
    if (!key) throw new Refusal(400, '缺少 Idempotency-Key。');
    // The account is part of the entry, so two accounts may use the same key.
    if (accepted.has(`${account.id} ${key}`)) throw new Refusal(409, '这个请求已经受理。');
    const billing = billingOf(service, account);
    const payer = billing.teamId ?? 'personal';
    // A client can say whom it expects to pay. If the choice has changed since, the order is
    // refused rather than charged to someone else; without the header, the current payer is taken.
    if ((headers['x-orvane-billing-team'] ?? payer) !== payer) {
      throw new Refusal(409, '扣费账户已变化。');
    }
    // Too small a balance gives 402 here, but a blocked billing account still gives 403.
    checkBilling(billing, quota, 402);
    // The first byte of the digest, 0 to 255, depends on the prompt alone, so the same prompt
    // passes the same number each time.
    const png = demoPicture(width, height, hash('sha256', prompt, 'buffer').readUInt8());
    const id = randomUUID().replaceAll('-', '');
    // Nothing is awaited between the check of the key and this line, so two requests with one key
    // cannot both get through.
    accepted.add(`${account.id} ${key}`);
    const entry = { token_name: token?.name ?? '', model_name: model, quota, request_id: id };
    chargeCall(service, account, billing, entry);
    const data = [{ b64_json: png.toString('base64') }];
    return { json: { id, data }, headers: { 'X-Orvane-Request-Id': id } };
  }

  return [{ method: 'POST', path: /^\/v1\/images\/generations$/, credential: 'key', answer }];
}
