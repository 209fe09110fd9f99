/*
 * Turns the site's loosely typed model data into a short list to choose from, and a user's choices
 * into the fields of an order. Entries that are inactive, malformed or need more than a
 * description are left out silently, whereas a bad choice throws an error for the user. The
 * capabilities kept with a listed model are what its later choices are checked against.
 */
import { cutText } from '../../../shared/cutText.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { modelCapabilities, needsManagedGpu } from '../sorvel/capabilities.ts';
import { SorvelError } from '../sorvel/contracts.ts';
import { hasUnseenInLines } from '../sorvel/texts.ts';
import type { MediaModel } from './contracts.ts';

const MOST_MODELS = 500;
const LONGEST_LABEL = 100;
const TEXT_TO_VIDEO = 'text2video';

export interface SorvelMediaModel extends MediaModel {
  capabilities: JsonObject;
}

/**
 * Accepts ids that survive the way to a number and back: "9007199254740991" passes, while "0",
 * "007" and "9007199254740992" do not.
 */
export const isNumericId = (value: unknown): value is string =>
  typeof value === 'string' && /^[1-9]\d{0,15}$/.test(value) && Number.isSafeInteger(Number(value));

/**
 * A model is ruled out by a plain no under either spelling, or by a filled list of modes without
 * text to video. Missing details count as a yes.
 */
function makesVideosFromText(model: JsonObject, can: JsonObject): boolean {
  const { supportsTextInput, supports_text_input, modes } = can;
  if (needsManagedGpu(model) || supportsTextInput === false || supports_text_input === false) {
    return false;
  }
  return !Array.isArray(modes) || modes.length === 0 || modes.includes(TEXT_TO_VIDEO);
}

function readModel(kind: MediaModel['kind'], model: unknown): SorvelMediaModel | undefined {
  if (!isObject(model) || [false, 0, '0'].includes(model['is_active'] as never)) return undefined;
  // The site may give the id as number or text. A missing one becomes "undefined", which fails the
  // test for digits below.
  const id = String(model['id']);
  const name = model['name'] ?? model['model'];
  if (!isNumericId(id) || typeof name !== 'string' || !name.trim() || hasUnseenInLines(name)) {
    return undefined;
  }
  const capabilities = modelCapabilities(model);
  if (kind === 'video' && !makesVideosFromText(model, capabilities)) return undefined;
  // Line breaks and runs of blanks become one blank, so a label stays on a single line.
  const label = cutText(name.replaceAll(/\s+/g, ' ').trim(), LONGEST_LABEL);
  return { kind, id, label, capabilities };
}

/** What a description alone is enough for. */
export function listSorvelMediaModels(data: unknown): SorvelMediaModel[] {
  const models = new Map<string, SorvelMediaModel>();
  for (const kind of ['image', 'video'] as const) {
    const entries = isObject(data) ? data[kind] : null;
    for (const entry of Array.isArray(entries) ? entries : []) {
      const model = readModel(kind, entry);
      // The kind is part of the key, so equal ids of different kinds are both kept; within one
      // kind the first entry wins.
      if (model && !models.has(`${kind} ${model.id}`)) models.set(`${kind} ${model.id}`, model);
    }
  }
  // Pictures are gathered first, so when there are too many models it is videos that drop out.
  return [...models.values()].slice(0, MOST_MODELS);
}

/** The choice as the site spells it. A missing or empty list allows everything. */
function matchChoice(list: unknown, value: string | number, what: string): unknown {
  if (!Array.isArray(list) || list.length === 0) return value;
  // Compares without regard to case or type, but returns the entry itself: "720p" finds "720P",
  // and the site gets back its own spelling.
  const plain = String(value).toLowerCase();
  const match = list.find(
    (entry) => ['string', 'number'].includes(typeof entry) && String(entry).toLowerCase() === plain,
  );
  if (match === undefined) throw new SorvelError(`当前Sorvel模型不支持所选${what}。`);
  return match;
}

/** The fields of an order that the model's abilities limit. */
export function buildSorvelMediaOptions(
  { aspectRatio, resolution, duration }: JsonObject,
  { kind, capabilities: can }: SorvelMediaModel,
): JsonObject {
  if (typeof aspectRatio !== 'string' || !/^[1-9]\d{0,3}:[1-9]\d{0,3}$/.test(aspectRatio)) {
    throw new SorvelError('请选择有效的画面比例。');
  }
  // The first spelling that is neither null nor missing decides, even if its list is empty and so
  // allows everything.
  const ratios = can['aspectRatios'] ?? can['ratios'] ?? can['aspect_ratios'];
  const options: JsonObject = { aspect_ratio: matchChoice(ratios, aspectRatio, '比例') };
  // A video needs a resolution; for a picture it is checked only when given.
  if (kind === 'video' || resolution !== undefined) {
    if (typeof resolution !== 'string' || !/^[\w.*×:-]{1,24}$/.test(resolution)) {
      throw new SorvelError('请选择有效的分辨率。');
    }
    options['resolution'] = matchChoice(can['resolutions'], resolution, '分辨率');
  }
  if (kind === 'image') return options;
  if (!Number.isInteger(duration) || Number(duration) < 1 || Number(duration) > 120) {
    throw new SorvelError('视频时长应为 1 至 120 秒的整数。');
  }
  // Called for its refusal alone; the order keeps the duration as the user gave it.
  matchChoice(can['durations'], Number(duration), '时长');
  const mode = { video_mode: TEXT_TO_VIDEO, generation_mode: TEXT_TO_VIDEO };
  return { ...options, duration, queue_mode: 'realtime', ...mode };
}
