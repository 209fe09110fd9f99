/*
 * Works out the sentence about cost that the user reads before a job runs. A tool outside the
 * image list and without the generate prefix gets a general warning, and nothing is queried. For
 * the others, billing fields picked from the payload go into a price query, and its quote becomes
 * a sentence only if it is complete and of the model asked for; otherwise the call throws.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { SorvelError, type SorvelQuery } from './contracts.ts';
import { costOfModel, pickBilling } from './prices.ts';
import { cleanSorvelText } from './texts.ts';

const imageTools = ['relight', 'outpaint', 'upscale', 'inpaint', 'camera'].map(
  (name) => `sorvel_image_${name}`,
);
const GENERATE = 'sorvel_generate_';

const billed = [
  'model',
  'duration',
  'char_count',
  'resolution',
  'aspect_ratio',
  'mode',
  'size',
  'quality',
  'queue_mode',
  'generation_mode',
  'video_mode',
  'speed',
  'pitch',
  'emotion',
  'count',
  'n',
];

/** What a job without a choice of model will cost, in words for the user. */
export async function sorvelPriceNotice(
  name: string,
  args: JsonObject,
  query: SorvelQuery,
): Promise<string> {
  const isImage = imageTools.includes(name);
  if (!isImage && !name.startsWith(GENERATE)) {
    return '此操作将修改数据或使用站点服务。涉及费用时按站点实际计费，请核对费用和目标后再继续。';
  }
  const payload = isObject(args['payload']) ? args['payload'] : {};
  const { config_id, text } = payload;
  const service_type = isImage ? 'image' : name.slice(GENERATE.length);
  const billing = pickBilling(payload, billed);
  // video_mode wins over a generation_mode given beside it, so both carry one value into the
  // query.
  if (billing['video_mode'] !== undefined) billing['generation_mode'] = billing['video_mode'];
  // Array.from counts code points, so a character of two UTF-16 units counts once. A char_count
  // from the payload is overwritten.
  if (service_type === 'audio' && typeof text === 'string')
    billing['char_count'] = Array.from(text).length;
  const params = { ...billing, service_type, config_id, billing_params: JSON.stringify(billing) };
  const quote = await query('sorvel_prices', { params });
  const cost = costOfModel(quote, config_id);
  if (cost === undefined) {
    throw new SorvelError('没有完整的Sorvel模型报价，未提交。请补齐规格后重试。');
  }
  const model = isObject(quote) ? cleanSorvelText(quote['model']) : '';
  const named = model && `模型：${model}（编号 ${String(config_id)}）\n`;
  return `${named}模型报价 ${cost} Sorvel点，按实际用量结算。`;
}
