import { ModelError, type ModelEngine, type ModelEvent } from '../contracts.ts';
import { anthropicEngine, ANTHROPIC_VERSION } from './anthropic.ts';
import { eitherInterface } from './eitherInterface.ts';
import { withFittingTools } from './fittingTools.ts';
import { withoutRefused } from './leaveOut.ts';
import type { Lessons } from './lessons.ts';
import type { Endpoint } from './modelCall.ts';
import { ollamaEngine } from './ollama.ts';
import { isCloud, type Provider } from './providers.ts';
import { refusedContent } from './refusals.ts';
import { withThinkTags } from './thinkTags.ts';
import { withToolsAsText } from './toolsAsText.ts';

export function engineOf(
  provider: Provider,
  { contextLimit, knowsTools }: { contextLimit: number; knowsTools: boolean },
  lessons: Lessons,
): ModelEngine {
  const plain = plainEngine(provider, contextLimit, lessons);
  const asked = withinTries(learningItsLimit(tellingRefusals(plain), lessons));
  const engine = withFittingTools(withThinkTags(asked), lessons);
  const knows = knowsTools && !provider.custom?.toolshim;
  return withoutRefused(knows ? engine : withToolsAsText(engine), lessons);
}

function learningItsLimit(engine: ModelEngine, lessons: Lessons): ModelEngine {
  return {
    async *stream(request, signal) {
      try {
        yield* engine.stream(request, signal);
      } catch (error) {
        const contextLimit = error instanceof ModelError && error.details.contextLimit;
        if (contextLimit) await lessons.keep({ contextLimit });
        throw error;
      }
    },
  };
}

const isSeen = (event: ModelEvent) =>
  'text' in event ? event.text.trim() !== '' : event.type === 'response' || event.type === 'end';

/** Some refuse with an answer that ends before its first word: that is a refusal like any other. */
function tellingRefusals(engine: ModelEngine): ModelEngine {
  return {
    async *stream(request, signal) {
      let hasSaid = false;
      // Whoever asks again does so only before the answer has begun.
      const unseen: ModelEvent[] = [];
      for await (const event of engine.stream(request, signal)) {
        if (!isSeen(event)) {
          unseen.push(event);
          continue;
        }
        hasSaid ||= event.type === 'text';
        if (event.type === 'end' && event.reason === 'refusal' && !hasSaid) throw refusedContent();
        // A `response` event may go ahead of those that are held back.
        if (event.type !== 'response') yield* unseen.splice(0);
        yield event;
      }
    },
  };
}

/** Whoever would ask again looks for the mark of a refusal, so the last one that is paid for has none. */
function withinTries(engine: ModelEngine): ModelEngine {
  return {
    async *stream(request, signal) {
      try {
        yield* engine.stream(request, signal);
      } catch (error) {
        const { tries } = request;
        if (!tries || !(error instanceof ModelError)) throw error;
        // Waiting for a busy provider has a limit of its own.
        if (error.details.isBusy) tries.left += 1;
        if (tries.left > 0) throw error;
        const { message, kind, details } = error;
        const last = kind === 'temporary' ? 'other' : kind;
        throw new ModelError(message, last, { ...details, refused: undefined });
      }
    },
  };
}

function plainEngine(provider: Provider, contextLimit: number, lessons: Lessons): ModelEngine {
  const streams = provider.custom?.supports_streaming !== false;
  const endpoint = { ...endpointOf(provider), streams, lessons };
  switch (provider.kind) {
    case 'anthropic':
      return anthropicEngine({ ...endpoint, messagesUrl: apiUrl(provider, 'messages') });
    case 'ollama':
      return ollamaEngine({ ...endpoint, chatUrl: apiUrl(provider, 'chat'), contextLimit });
    default:
      return eitherInterface({
        ...endpoint,
        chatUrl: apiUrl(provider, 'chat/completions'),
        responsesUrl: apiUrl(provider, 'responses'),
        preservesThinking: provider.custom?.preserves_thinking ?? true,
      });
  }
}

function missingKey(provider: Provider): ModelError {
  // The cloud's key comes with the sign-in; nobody can type it.
  const wayOut = isCloud(provider) ? '请退出账号后重新登录' : '请在“设置 → 模型”中填写';
  return new ModelError(`${provider.name} 还没有 API Key，${wayOut}。`, 'sign-in');
}

/** Asks for a key that was never stored, without reading the stored one. */
export function requireKey(provider: Provider): void {
  const { settings, storedSecrets } = provider;
  if (settings.some(({ name, secret }) => secret && !storedSecrets.includes(name))) {
    throw missingKey(provider);
  }
}

/** Takes a provider with its secrets. */
export function endpointOf(provider: Provider): Endpoint {
  const keySetting = provider.settings.find((setting) => setting.secret);
  const key = keySetting && provider.values[keySetting.name];
  if (keySetting && !key) throw missingKey(provider);
  const keyRefusal = isCloud(provider)
    ? '登录已失效，请退出账号后重新登录。'
    : '模型服务没有接受 API Key，请在“设置 → 模型”中检查。';
  return { url: addressOf(provider), key, headers: provider.custom?.headers ?? {}, keyRefusal };
}

/** The headers of a plain question, such as the list of models. */
export function signInHeaders(provider: Provider): Record<string, string> {
  const { key, headers } = endpointOf(provider);
  if (!key) return headers;
  if (provider.kind !== 'anthropic') return { Authorization: `Bearer ${key}`, ...headers };
  return { 'x-api-key': key, 'anthropic-version': ANTHROPIC_VERSION, ...headers };
}

/** The address of one operation, whether the base names the interface's version or not. */
export function apiUrl(provider: Provider, operation: string): string {
  const url = new URL(addressOf(provider));
  const path = provider.custom?.base_path ?? provider.values['OPENAI_BASE_PATH'] ?? '';
  const whole = joinPaths(url.pathname, path);
  if (provider.kind === 'ollama') {
    url.pathname = `${whole.replace(ollamaOperation, '')}/api/${operation}`;
    return url.href;
  }
  const base = whole.replace(/\/(chat\/completions|messages|models)$/, '');
  const isWhole =
    path !== '' || base !== whole || versionIn.test(base) || base.endsWith('/inference');
  url.pathname = `${base}${isWhole ? '' : '/v1'}/${operation}`;
  return url.href;
}

const versionIn = /\/v\d[^/]*(?=\/|$)/;
const ollamaOperation = /\/(api|v1)(\/(chat(\/completions)?|generate|tags))?$/;

/** Many write the version at the end of the address and again in the path. */
function joinPaths(address: string, path: string): string {
  const first = address.split('/').filter(Boolean);
  const second = path.split('/').filter(Boolean);
  const isRepeated = (start: number) =>
    first.slice(start).every((name, index) => name === second[index]);
  const kept = first.findIndex((_, start) => isRepeated(start));
  const start = `/${first.slice(0, kept < 0 ? undefined : kept).join('/')}`;
  const end = `/${second.join('/')}`;
  const isVersionedTwice = versionIn.test(end) && /\/v\d[^/]*$/.test(start);
  const joined = `${isVersionedTwice ? start.replace(/\/[^/]*$/, '') : start}${end}`;
  return joined.replace(/\/+/g, '/').replace(/\/$/, '');
}

function addressOf(provider: Provider): string {
  const host = provider.settings.find((setting) => setting.name.endsWith('_HOST'));
  const given = provider.custom?.base_url ?? (host && (provider.values[host.name] ?? host.default));
  const address = (given ?? '').trim().replace(/\/+$/, '');
  if (/^https?:\/\//i.test(address)) return address;
  // Ollama's own variable names where it listens, often without scheme and port.
  const [name = '', port = '11434'] = address.split(':');
  return provider.kind === 'ollama'
    ? `http://${name === '0.0.0.0' ? '127.0.0.1' : name}:${port}`
    : `https://${address}`;
}
