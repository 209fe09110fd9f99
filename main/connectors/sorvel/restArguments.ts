/*
 * Turns the raw arguments of a tool call into checked values. Each reader returns a sound value or
 * throws a SorvelError, so callers need no checks of their own. The generation spec is put
 * together from these readers and holds just the fields named here, so an unknown argument does
 * not get into it.
 */
import type { JsonObject } from '../../../shared/jsonObject.ts';
import { SorvelError } from './contracts.ts';
import { hasUnseenInLines } from './texts.ts';

export type MediaKind = 'image' | 'video';

export function readPositive(value: unknown): number {
  // isSafeInteger does not convert, so the text '11' is refused like 0 or 1.5.
  if (Number.isSafeInteger(value) && Number(value) >= 1) return Number(value);
  throw new SorvelError('请提供有效的数字编号或时长');
}

export function readKind(value: unknown): MediaKind {
  if (value === 'image' || value === 'video') return value;
  throw new SorvelError('只支持图片和视频');
}

/**
 * Length and pattern are tested before trimming, so ' 1:1' fails the ratio pattern although its
 * trimmed form would pass.
 */
export function readText(value: unknown, longest: number, pattern?: RegExp): string {
  const isSound =
    typeof value === 'string' &&
    value.trim() !== '' &&
    value.length <= longest &&
    !value.includes('\r') &&
    !hasUnseenInLines(value) &&
    (pattern?.test(value) ?? true);
  if (isSound) return value.trim();
  throw new SorvelError('请求字段缺失或不符合格式');
}

export function readOneOf(value: unknown, choices: readonly string[]): string {
  if (typeof value === 'string' && choices.includes(value)) return value;
  throw new SorvelError('请求字段缺失或不符合格式');
}

export interface SorvelGenerationSpec {
  type: MediaKind;
  /** The model. */
  config_id: number;
  options: JsonObject;
}

/** What is to be made, without the prompt. */
export function readSorvelGenerationSpec(args: JsonObject): SorvelGenerationSpec {
  const type = readKind(args['type']);
  const config_id = readPositive(args['config_id']);
  const options: JsonObject = {
    aspect_ratio: readText(args['aspect_ratio'], 16, /^\d{1,4}:\d{1,4}$/),
  };
  if (type === 'video') {
    options['duration'] = readPositive(args['duration']);
    options['resolution'] = readText(args['resolution'], 24, /^[\w.-]+$/);
    // The mode is fixed under both names, whatever the arguments say.
    options['video_mode'] = 'text2video';
    options['generation_mode'] = 'text2video';
    const { audio } = args;
    if (audio !== undefined && typeof audio !== 'boolean') {
      throw new SorvelError('audio 必须为布尔值');
    }
    // An audio of false is passed on; only a missing one is left out.
    if (audio !== undefined) options['audio'] = audio;
  } else {
    // Optional for a picture, whereas a video without a resolution is refused.
    for (const name of ['size', 'quality', 'resolution']) {
      if (args[name] !== undefined) options[name] = readText(args[name], 40, /^[\w.*×:-]+$/);
    }
  }
  const { queue_mode } = args;
  if (queue_mode !== undefined) {
    options['queue_mode'] = readOneOf(queue_mode, ['realtime', 'off_peak']);
  }
  return { type, config_id, options };
}
