import { isObject } from '../config/records.ts';
import type { ConfigStore } from '../contracts.ts';
import { apiUrl, endpointOf } from '../models/endpoints.ts';
import {
  connectionError,
  type Endpoint,
  notAnInterface,
  readFailure,
  toModelError,
} from '../models/modelCall.ts';
import type { ProviderSettings } from '../models/providers.ts';

interface SpeechService {
  description: string;
  model: string;
  /** The secret that holds the key, for a service that is used for nothing else. */
  configKey?: string;
  host: string;
}

/** Who turns speech into text over the network, all by the same interface. */
const services: Readonly<Record<string, SpeechService>> = {
  openai: {
    description: '使用 OpenAI 的语音识别，录音会发送到它的服务器。',
    model: 'whisper-1',
    host: 'https://api.openai.com',
  },
  siliconflow: {
    description: '使用硅基流动的语音识别，录音会发送到它的服务器。',
    model: 'FunAudioLLM/SenseVoiceSmall',
    configKey: 'SILICONFLOW_API_KEY',
    host: 'https://api.siliconflow.cn',
  },
};

const MODEL_SETTINGS = '设置 → 模型';
const ANSWER_LIMIT_MS = 60_000;

export class SpeechServices {
  readonly #config: ConfigStore;
  readonly #providers: ProviderSettings;

  constructor(config: ConfigStore, providers: ProviderSettings) {
    this.#config = config;
    this.#providers = providers;
  }

  async list() {
    const entries = Object.entries(services).map(async ([name, service]) => {
      const { description, model, configKey, host } = service;
      const configured = configKey
        ? (await this.#config.secret(configKey)) !== undefined
        : (await this.#providers.find(name))?.configured === true;
      const source = configKey
        ? { usesProviderConfig: false, configKey }
        : { usesProviderConfig: true, settingsPath: MODEL_SETTINGS };
      return [name, { configured, host, description, defaultModel: model, ...source }];
    });
    return Object.fromEntries(await Promise.all(entries));
  }

  /** Fails with a `ModelError`, or with the reason of `signal`. */
  async transcribe(name: string, recording: Blob, signal: AbortSignal): Promise<string> {
    const service = Object.hasOwn(services, name) ? services[name] : undefined;
    if (!service) throw new Error(`没有听写服务“${name}”。`);
    const { endpoint, url } = await this.#addressOf(name, service);
    const body = new FormData();
    body.append('file', recording, 'speech.wav');
    body.append('model', service.model);
    const response = await fetch(url, {
      method: 'POST',
      headers: { ...(endpoint.key && { Authorization: `Bearer ${endpoint.key}` }) },
      body,
      // A redirect could carry the key to another server.
      redirect: 'manual',
      signal: AbortSignal.any([signal, AbortSignal.timeout(ANSWER_LIMIT_MS)]),
    }).catch((error: unknown) => {
      signal.throwIfAborted();
      throw connectionError(error, url);
    });
    if (!response.ok) throw toModelError(await readFailure(response, endpoint));
    const answer: unknown = await response.json().catch(() => undefined);
    if (!isObject(answer) || typeof answer['text'] !== 'string') throw notAnInterface(url);
    return answer['text'];
  }

  async #addressOf(
    name: string,
    { configKey, host }: SpeechService,
  ): Promise<{ endpoint: Endpoint; url: string }> {
    if (!configKey) {
      const provider = await this.#providers.find(name);
      if (!provider) throw new Error(`没有模型服务“${name}”。`);
      return { endpoint: endpointOf(provider), url: apiUrl(provider, 'audio/transcriptions') };
    }
    const key = await this.#config.secret(configKey);
    if (!key) throw new Error('还没有填写听写服务的 API 密钥，请在语音设置中添加。');
    const keyRefusal = '听写服务没有接受 API 密钥，请在语音设置中检查。';
    return {
      endpoint: { url: host, key, headers: {}, keyRefusal },
      url: `${host}/v1/audio/transcriptions`,
    };
  }
}
