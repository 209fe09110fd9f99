/** What a digital-human job must bring with it. */
import type { JsonObject } from '../../../shared/jsonObject.ts';
import { SorvelError } from './contracts.ts';

export type DriveMode = 'text' | 'audio';

export const isSet = (value: unknown): boolean =>
  value !== undefined && value !== null && value !== '';

export const isPositiveId = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) > 0;

/** Says in `args` how the portrait is driven, once all that this needs is there. */
export function settleDriveMode(args: JsonObject): DriveMode {
  const has = (name: string) => isSet(args[name]);
  const mode = args['drive_mode'] || (has('script_text') ? 'text' : 'audio');
  if (!isPositiveId(args['avatar_profile_id']) && !has('portrait_url')) {
    throw new SorvelError('请先准备数字人形象。');
  }
  if (mode === 'text') settleScript(args, has);
  else if (
    mode !== 'audio' ||
    !has('driving_audio_url') ||
    ['script_text', 'voice_profile_id', 'reference_audio_url'].some(has)
  ) {
    throw new SorvelError('音频驱动只使用成品音频。');
  }
  args['drive_mode'] = mode;
  return mode;
}

function settleScript(args: JsonObject, has: (name: string) => boolean): void {
  if (!has('drive_mode') && has('driving_audio_url') && !has('reference_audio_url')) {
    // Beside a script, the only audio can but show how the voice sounds.
    args['reference_audio_url'] = args['driving_audio_url'];
    delete args['driving_audio_url'];
  }
  const voices = ['reference_audio_url', 'voice_profile_id'].filter(has);
  const hasVoice = voices.length === 1 || (voices.length === 0 && has('avatar_profile_id'));
  if (!has('script_text') || has('driving_audio_url') || !hasVoice) {
    throw new SorvelError('文本驱动需要台词和授权音色。');
  }
}
