import { ModelError, type ModelEngine } from '../contracts.ts';
import { openAiEngine, type OpenAiEndpoint } from './openai.ts';
import { OtherInterfaceError, type OpenAiHabits } from './openAiRequest.ts';
import { responsesEngine, type ResponsesEndpoint } from './responses.ts';

/** A model that takes tools only over the newer form uses them here without thinking. */
const WITHOUT_IT: OpenAiHabits = { responses: 'missing', effortWithTools: 'none' };

/**
 * Asks in the form that all providers know. Some models are refused there and named the newer one,
 * which relays repeat without having it.
 */
export function eitherInterface(endpoint: OpenAiEndpoint & ResponsesEndpoint): ModelEngine {
  const { lessons } = endpoint;
  const newer = responsesEngine(endpoint);
  const isOpenAi = new URL(endpoint.responsesUrl).hostname === 'api.openai.com';
  return {
    async *stream(request, signal) {
      const isKnown = lessons.known['responses'] === 'used';
      try {
        if (!isKnown) return yield* openAiEngine(endpoint).stream(request, signal);
      } catch (error) {
        if (!(error instanceof OtherInterfaceError)) throw error;
      }
      let begun = false;
      try {
        for await (const event of newer.stream(request, signal)) {
          if (!begun && event.type !== 'response') {
            begun = true;
            if (!isKnown) await lessons.keep({ responses: 'used' });
          }
          yield event;
        }
        return;
      } catch (error) {
        const isOver = begun || signal.aborted || request.tries?.left === 0;
        if (isOver || !isMissing(error, isKnown || isOpenAi)) throw error;
      }
      const known = { ...lessons.known, ...WITHOUT_IT };
      const older = openAiEngine({ ...endpoint, lessons: { ...lessons, known } });
      for await (const event of older.stream(request, signal)) {
        if (event.type === 'response') await lessons.keep(WITHOUT_IT);
        yield event;
      }
    },
  };
}

/** Relays say it in many ways. `exists`: the provider has it, though maybe not for this key. */
function isMissing(error: unknown, exists: boolean): boolean {
  if (!(error instanceof ModelError)) return false;
  const { kind, details } = error;
  if (details.isAbsent || kind === 'sign-in') return true;
  return !exists && kind !== 'context' && kind !== 'credits' && !details.isBusy;
}
