import type { WritableConfigStore } from '../config/store.ts';
import { apiUrl, endpointOf } from '../models/endpoints.ts';
import {
  connectionError,
  type Endpoint,
  notAnInterface,
  parseRecord,
  readFailure,
} from '../models/modelCall.ts';
import type { ProviderSettings } from '../models/providers.ts';
import { toModelError } from '../models/refusals.ts';

interface SpeechService {
  description: string;
  model: string;
  /** A service that is no provider of models has an address and a stored key of its own. */
  own?: { url: string; configKey: string };
}

/** Who turns speech into text over the network, all by the same interface. */
const services: Readonly<Record<string, SpeechService>> = {
  siliconflow: {
    description: '使用硅基流动的语音识别，录音会发送到它的服务器。',
    model: 'FunAudioLLM/SenseVoiceSmall',
    own: {
      url: 'https://api.siliconflow.cn/v1/audio/transcriptions',
      configKey: 'SILICONFLOW_API_KEY',
    },
  },
  openai: {
    description: '使用 OpenAI 的语音识别，录音会发送到它的服务器。',
    model: 'whisper-1',
  },
};

const MODEL_SETTINGS = '设置 → 模型';
const ANSWER_LIMIT_MS = 60_000;

export class SpeechServices {
  readonly #config: WritableConfigStore;
  readonly #providers: ProviderSettings;

  constructor(config: WritableConfigStore, providers: ProviderSettings) {
    this.#config = config;
    this.#providers = providers;
  }

  async list() {
    const entries = Object.entries(services).map(async ([name, service]) => {
      const { description, model, own } = service;
      const configured = own
        ? await this.#config.hasSecret(own.configKey)
        : (await this.#providers.find(name))?.configured === true;
      const source = own
        ? { usesProviderConfig: false, configKey: own.configKey }
        : { usesProviderConfig: true, settingsPath: MODEL_SETTINGS };
      return [name, { configured, description, defaultModel: model, ...source }];
    });
    return Object.fromEntries(await Promise.all(entries));
  }

  /** Fails with a `ModelError`, or with the reason of `signal`. */
  async transcribe(name: string, recording: Blob, signal: AbortSignal): Promise<string> {
    const service = Object.hasOwn(services, name) ? services[name] : undefined;
    if (!service) throw new Error(`没有听写服务“${name}”。`);
    const { endpoint, url } = await this.#addressOf(name, service, signal);
    const body = new FormData();
    body.append('file', recording, 'speech.wav');
    body.append('model', service.model);
    const fail = (error: unknown): never => {
      signal.throwIfAborted();
      throw connectionError(error, url);
    };
    const response = await fetch(url, {
      method: 'POST',
      headers: { ...(endpoint.key && { Authorization: `Bearer ${endpoint.key}` }) },
      body,
      // A redirect could carry the key to another server.
      redirect: 'manual',
      signal: AbortSignal.any([signal, AbortSignal.timeout(ANSWER_LIMIT_MS)]),
    }).catch(fail);
    if (!response.ok) throw toModelError(await readFailure(response, endpoint));
    const { text } = parseRecord(await response.text().catch(fail));
    if (typeof text !== 'string') throw notAnInterface(url);
    return text;
  }

  async #addressOf(
    name: string,
    { own }: SpeechService,
    signal: AbortSignal,
  ): Promise<{ endpoint: Endpoint; url: string }> {
    if (!own) {
      const provider = await this.#providers.find(name);
      if (!provider) throw new Error(`没有模型服务“${name}”。`);
      const ready = await this.#providers.withSecrets(provider, signal);
      return { endpoint: endpointOf(ready), url: apiUrl(provider, 'audio/transcriptions') };
    }
    const key = await this.#config.secret(own.configKey);
    if (!key) throw new Error('还没有填写听写服务的 API 密钥，请在语音设置中添加。');
    const keyRefusal = '听写服务没有接受 API 密钥，请在语音设置中检查。';
    return { endpoint: { url: own.url, key, headers: {}, keyRefusal }, url: own.url };
  }
}
