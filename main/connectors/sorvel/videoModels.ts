/*
 * Lets the user choose the model for a video and returns a plan that can be checked again before
 * the order. The request is stripped of the agent's choice of model and completed, the balance is
 * read, and the site's models are filtered by capability and quoted. The chooser shows those with
 * a price, and the chosen one goes into the body and the text for consent. `verify` then quotes
 * and reads the balance anew, so neither may have moved against what the user saw.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { capabilityAllows, modelCapabilities, needsManagedGpu } from './capabilities.ts';
import {
  type ModelChooserOption,
  type Planning,
  SorvelError,
  type SorvelPlan,
  type SorvelQuery,
} from './contracts.ts';
import { costOfModel, isCost, pickBilling } from './prices.ts';
import { cleanSorvelText } from './texts.ts';

/**
 * The number of loops in `listOptions` that take quotes side by side.
 */
const QUOTES_AT_ONCE = 4;
/**
 * A choice counts for two minutes from the opening of the chooser; this is checked once the
 * chooser has answered.
 */
const CHOICE_MS = 120_000;

/** No model and no consent is taken from the agent. */
const notFromAgent = [
  'model',
  'model_id',
  'modelId',
  'configId',
  'config_id',
  'video_model_config_id',
  'videoModelConfigId',
  'videoMode',
  'generationMode',
  'queueMode',
  'confirmed',
  'consent_confirmed',
];

/**
 * The fields that may bear on the price of a single video. A story is quoted by its own set of
 * fields in `quote`.
 */
const billed = [
  'duration',
  'resolution',
  'aspect_ratio',
  'queue_mode',
  'generation_mode',
  'video_mode',
  'audio',
  'mode',
  'quality',
  'size',
  'n',
  'count',
];

const textModes = ['text_to_video', 'text2video'];
const imageModes = ['image_to_video', 'image2video'];

export interface SorvelVideoPlan extends SorvelPlan {
  /** The request with the chosen model. */
  body: JsonObject;
}

/** What the request asks for, without the agent's choice of model. */
function completeSpec(given: JsonObject, isStory: boolean): JsonObject {
  // For a story, a non-empty `ratio` goes before `aspect_ratio`. The result carries both names,
  // since the eligibility check reads the one and the story estimate the other.
  const ratio = (isStory && given['ratio']) || given['aspect_ratio'];
  if (!cleanSorvelText(ratio) || !cleanSorvelText(given['resolution'])) {
    throw new SorvelError('请先明确视频比例和分辨率。');
  }
  // The camel-case spellings of the modes go, too: for a single video only the snake-case ones are
  // checked below, and an unchecked twin such as `queueMode` could contradict them.
  const spec = Object.fromEntries(
    Object.entries(given).filter(([name]) => !notFromAgent.includes(name)),
  );
  spec['aspect_ratio'] = ratio;
  if (isStory) return { ...spec, ratio };
  const { video_mode, generation_mode, queue_mode, duration } = given;
  const mode = video_mode || generation_mode;
  const isComplete =
    cleanSorvelText(mode) &&
    (queue_mode === 'realtime' || queue_mode === 'off_peak') &&
    Number.isSafeInteger(duration) &&
    Number(duration) >= 1;
  if (!isComplete) throw new SorvelError('请先明确视频模式、时长与队列。');
  if (video_mode && generation_mode && video_mode !== generation_mode) {
    throw new SorvelError('视频模式和计价模式不一致。');
  }
  // Both names get the one mode: the eligibility check reads `video_mode`, and the billed fields
  // list both.
  return { ...spec, video_mode: mode, generation_mode: mode };
}

/**
 * `includes` compares without conversion, so the texts are listed beside the values. A missing
 * `is_active` is not off.
 */
const isOff = (value: unknown) => [false, 0, '0', 'false'].includes(value as never);

export function isEligibleVideoModel(
  model: JsonObject,
  spec: JsonObject,
  isStory: boolean,
): boolean {
  const can = modelCapabilities(model);
  const ratios = can['aspectRatios'] ?? can['aspect_ratios'] ?? can['ratios'];
  if (isOff(model['is_active']) || needsManagedGpu(model)) return false;
  if (!capabilityAllows(ratios, spec['aspect_ratio'])) return false;
  if (!capabilityAllows(can['resolutions'], spec['resolution'])) return false;
  // The checks below concern a single request's images, audio, duration and queue, so a story is
  // judged by state, ratio and resolution alone.
  if (isStory) return true;

  const images =
    spec['reference_image_urls'] ?? spec['reference_images'] ?? spec['referenceImages'];
  const imageCount = Array.isArray(images) ? images.length : 0;
  const mostImages = can['maxReferenceImages'] ?? can['max_reference_images'];
  if (imageCount > 0 && can['supportsReferenceImages'] === false) return false;
  if (typeof mostImages === 'number' && imageCount > mostImages) return false;
  // Audio needs an explicit `true`, whereas reference images and text input rule a model out only
  // by an explicit `false`.
  if (spec['audio'] === true && can['supportsAudio'] !== true) return false;
  if (spec['video_mode'] === 'text2video' && can['supportsTextInput'] === false) return false;
  return (
    capabilityAllows(can['durations'], spec['duration']) &&
    capabilityAllows(can['modes'] ?? can['videoModes'], spec['video_mode']) &&
    capabilityAllows(can['queueModes'], spec['queue_mode'])
  );
}

async function readBalance(query: SorvelQuery): Promise<number> {
  const account = await query('sorvel_account', {});
  // Only null or undefined falls through to `balance`; an `available_points` of 0 counts as the
  // real balance.
  const balance = isObject(account) ? (account['available_points'] ?? account['balance']) : null;
  if (!isCost(balance)) throw new SorvelError('无法确认Sorvel可用余额，未提交。');
  return balance;
}

/** What one model would cost; nothing without a complete quote. */
async function quote(
  id: number,
  spec: JsonObject,
  isStory: boolean,
  query: SorvelQuery,
): Promise<number | undefined> {
  if (!isStory) {
    const billing = pickBilling(spec, billed);
    const billing_params = JSON.stringify(billing);
    // The billed fields are sent twice, as parameters of their own and together as one JSON text.
    const params = { ...billing, service_type: 'video', config_id: id, billing_params };
    return costOfModel(await query('sorvel_prices', { params }), id);
  }
  const { llm_model_config_id, target_duration, segment_duration, resolution, ratio, model_mode } =
    spec;
  // A text that is not blank gives the length itself, in UTF-16 units, and a stated `story_length`
  // is then ignored; that field counts only without such a text.
  const story = spec['story_text'] ?? spec['story'];
  const estimate = await query('sorvel_story_estimate', {
    params: {
      video_model_config_id: id,
      llm_model_config_id,
      target_duration,
      segment_duration,
      resolution,
      ratio,
      model_mode,
      story_length: typeof story === 'string' && story.trim() ? story.length : spec['story_length'],
      quick_tools: spec['quick_tools'] === true,
    },
  });
  const cost = isObject(estimate) ? (estimate['totalCost'] ?? estimate['estimated_cost']) : null;
  return isCost(cost) ? cost : undefined;
}

/** The models that can serve the request, each with its price, the cheapest first. */
async function listOptions(
  spec: JsonObject,
  isStory: boolean,
  { query, assertLive }: Planning,
  preferredId: number | undefined,
): Promise<ModelChooserOption[]> {
  const models = await query('sorvel_models', {});
  const videos = isObject(models) && Array.isArray(models['video']) ? models['video'] : [];
  const candidates = videos.filter(isObject).flatMap((model) => {
    const id = Number(model['id']);
    const name = cleanSorvelText(model['name'] ?? model['model']);
    // Without a preferred id the last comparison holds for every model; with a preferred 7 only
    // model 7 stays. A model without a showable name is left out as well.
    const isMeant = Number.isSafeInteger(id) && id > 0 && (preferredId ?? id) === id;
    if (!isMeant || !name || !isEligibleVideoModel(model, spec, isStory)) return [];
    return [{ id, name, description: cleanSorvelText(model['description']) }];
  });
  const options: ModelChooserOption[] = [];
  // Several of these loops drain the one list. Taking the next candidate involves no wait, so no
  // two loops get the same one.
  const quoteNext = async (): Promise<void> => {
    for (let next = candidates.shift(); next; next = candidates.shift()) {
      // This stands outside the catch on the quote: its error ends the whole listing, while a
      // failed quote merely drops its own model.
      assertLive();
      const cost = await quote(next.id, spec, isStory, query).catch(() => undefined);
      if (cost !== undefined) options.push({ ...next, cost });
    }
  };
  await Promise.all(Array.from({ length: QUOTES_AT_ONCE }, quoteNext));
  assertLive();
  // Quotes arrive in no fixed order, so equal prices are settled by id to keep the list stable.
  return options.sort((one, other) => one.cost - other.cost || one.id - other.id);
}

function describeSpec(spec: JsonObject, isStory: boolean, isPreferred: boolean): string {
  const mode = cleanSorvelText(spec['video_mode']);
  const kind = () => {
    // This case must come first, since a retry is planned as a story, too, and would otherwise be
    // labelled as a new one.
    if (isPreferred) return '沿用任务模型 · 整体估价';
    if (isStory) return '故事成片';
    if (textModes.includes(mode)) return '文生视频';
    return imageModes.includes(mode) ? '图生视频' : mode;
  };
  const seconds = isStory ? (spec['target_duration'] ?? 60) : spec['duration'];
  const parts = [
    kind(),
    cleanSorvelText(spec['aspect_ratio']),
    cleanSorvelText(spec['resolution']),
    `${String(seconds)} 秒`,
  ];
  if (!isStory) parts.push(spec['queue_mode'] === 'off_peak' ? '错峰' : '实时');
  return parts.join(' · ');
}

/** Has the user choose the model of a video; what the agent has named does not count. */
export async function chooseSorvelVideoModel(
  given: JsonObject,
  isStory: boolean,
  planning: Planning,
  preferredId?: number,
): Promise<SorvelVideoPlan> {
  const { site, query, chooser, assertLive } = planning;
  // Refused before the first query, so nothing is asked of the service when no window can be
  // shown.
  if (!chooser) throw new SorvelError('当前环境无法弹出视频选模窗口，未提交。');
  const spec = completeSpec(given, isStory);
  const balance = await readBalance(query);
  const options = await listOptions(spec, isStory, planning, preferredId);
  if (options.length === 0) {
    throw new SorvelError('没有符合规格且报价完整的视频模型，未提交。请检查模型能力与报价。');
  }
  const line = describeSpec(spec, isStory, preferredId !== undefined);
  const openedAt = Date.now();
  const id = await chooser({ site, spec: line, balance, options });
  assertLive();
  // A closed window and an id that was not offered end alike: no option matches, and the choice
  // counts as cancelled.
  const chosen = options.find((option) => option.id === id);
  if (!chosen) throw new SorvelError('已取消视频选模，未提交。');
  if (Date.now() - openedAt > CHOICE_MS) throw new SorvelError('选模已过期，未提交。');
  const { name, cost } = chosen;
  // A balance equal to the cost is enough.
  if (cost > balance) throw new SorvelError('Sorvel余额不足，未提交。');
  // A story names its model in another field than a single video does.
  return {
    body: { ...spec, [isStory ? 'video_model_config_id' : 'config_id']: chosen.id },
    detail:
      `已选模型 ${name} (#${chosen.id}) · ${line}\n` +
      `模型报价 ${cost} Sorvel点，当前可用 ${balance} Sorvel点。按实际用量结算。`,
    async verify() {
      assertLive();
      // Any difference stops the order, even a lower price, because the user agreed to this exact
      // figure. A quote that has become incomplete is undefined and stops it as well.
      if ((await quote(chosen.id, spec, isStory, query)) !== cost) {
        throw new SorvelError('视频报价已变化，请重新选择并确认。');
      }
      if ((await readBalance(query)) < cost) throw new SorvelError('Sorvel余额不足，未提交。');
      // Two queries have been awaited since the first check, so it is made again as the last step.
      assertLive();
    },
  };
}
