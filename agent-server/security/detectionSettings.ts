import {
  classifierModels,
  DEFAULT_DETECTION_THRESHOLD,
  readOverride,
} from '../../shared/injectionDetection.ts';
import type { ConfigStore } from '../contracts.ts';
import type { Classifier } from './classifier.ts';

export interface DetectionSettings {
  /** A finding counts from this score on. */
  threshold: number;
  /** The classifiers that are switched on; the address of one may still be empty. */
  command: Classifier | undefined;
  prompt: Classifier | undefined;
}

/** Answers nothing while detection is off. What an organisation puts in the environment wins. */
export async function readDetectionSettings(
  config: ConfigStore,
): Promise<DetectionSettings | undefined> {
  const stored = await config.readAll();
  const isOn = (key: string) =>
    readOverride(process.env[`${key}_OVERRIDE`]) ?? stored[key] === true;
  if (!isOn('SECURITY_PROMPT_ENABLED')) return undefined;

  async function classifierOf(type: 'command' | 'prompt'): Promise<Classifier> {
    const prefix = `SECURITY_${type.toUpperCase()}_CLASSIFIER`;
    const models = classifierModels(process.env['SECURITY_ML_MODEL_MAPPING'], type);
    const model = models.find(({ name }) => name === stored[`${prefix}_MODEL`]) ?? models[0];
    // The user's token belongs to the user's own address.
    if (model) return { endpoint: model.endpoint ?? '', token: undefined };
    const endpoint = stored[`${prefix}_ENDPOINT`];
    const token = await config.secret(`${prefix}_TOKEN`);
    return { endpoint: typeof endpoint === 'string' ? endpoint : '', token };
  }

  const threshold = stored['SECURITY_PROMPT_THRESHOLD'];
  const checksPrompts = stored['SECURITY_PROMPT_CLASSIFIER_ENABLED'] === true;
  return {
    threshold: typeof threshold === 'number' ? threshold : DEFAULT_DETECTION_THRESHOLD,
    command: isOn('SECURITY_COMMAND_CLASSIFIER_ENABLED')
      ? await classifierOf('command')
      : undefined,
    prompt: checksPrompts ? await classifierOf('prompt') : undefined,
  };
}
