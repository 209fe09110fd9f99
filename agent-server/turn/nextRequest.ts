import type { ModelMessage } from '../contracts.ts';
import { isCallableBy } from '../extensions/appPage.ts';
import type { LiveSession } from '../sessions/liveSession.ts';
import { mustGet } from '../sessions/sessionStore.ts';
import { chooseModel, type PreparedRequest } from './contextLimit.ts';
import {
  conversationTokens,
  latestWithin,
  requestTokens,
  toModelMessages,
  withoutStrayResults,
} from './modelMessages.ts';
import { withPictureFiles } from './pictureFiles.ts';
import { fitSystem, fitTools } from './smallContext.ts';
import { type ExtensionInstructions, type PromptSection, systemPrompt } from './systemPrompt.ts';
import type { TurnServices } from './services.ts';

/** The part of the context window for the conversation; the rest is for tools and the answer. */
const CONVERSATION_SHARE = 0.8;
/** In a small window the tools take more than that rest; this much is left for the answer then. */
const ANSWER_SHARE = 0.1;
const LEAST_SHARE = 0.2;

export interface NextRequest extends PreparedRequest {
  /** The tokens that the conversation may take. */
  room: number;
  /** What `request.system` is joined of. */
  system: readonly PromptSection[];
  /** How many tools found no place in a small context window. */
  missingTools: number;
  /** The oldest messages did not fit. */
  isShortened: boolean;
  /** Earlier messages, or results of earlier steps, did not fit. */
  isForgetful: boolean;
}

function conversationRoom(contextLimit: number, otherTokens: number): number {
  if (contextLimit <= 0) return Infinity;
  const left = 1 - ANSWER_SHARE - otherTokens / contextLimit;
  return contextLimit * Math.max(LEAST_SHARE, Math.min(CONVERSATION_SHARE, left));
}

const earlierTokens = (messages: readonly ModelMessage[]) =>
  conversationTokens(messages.slice(0, -1));

/** What the extensions tell the model, for all requests of one turn. */
export function readInstructions(
  { store }: TurnServices,
  { id, extensions }: LiveSession,
): Promise<ExtensionInstructions[]> {
  return extensions.instructions(mustGet(store, id).workingDir);
}

export async function buildNextRequest(
  services: TurnServices,
  session: LiveSession,
  instructions: readonly ExtensionInstructions[],
): Promise<NextRequest> {
  const { store, config } = services;
  const stored = mustGet(store, session.id);
  const model = await chooseModel(services, session);
  const allTools = session.extensions.tools().filter((tool) => isCallableBy('model', tool));
  const whole = await systemPrompt(config, stored, allTools, instructions);
  const system = fitSystem(whole, model.contextLimit);
  const tools = [...fitTools(allTools, system, model.contextLimit)];
  const effort = stored.thinkingEffort ?? (await config.read('NIMBREL_THINKING_EFFORT'));
  const temperature =
    stored.recipe?.settings?.temperature ?? (await config.read('NIMBREL_TEMPERATURE'));
  const request = {
    model: model.model,
    // Long notes and memories are cut, maybe within a character, which providers refuse.
    system: system
      .map(({ text }) => text)
      .join('\n\n')
      .toWellFormed(),
    messages: [],
    tools,
    ...(typeof effort === 'string' && { thinkingEffort: effort }),
    ...(typeof temperature === 'number' && { temperature }),
  };
  const room = conversationRoom(model.contextLimit, requestTokens(request));
  const said = await withPictureFiles(session.id, store.messages(session.id));
  const all = withoutStrayResults(toModelMessages(said, model.seesImages, model.provider));
  const messages = latestWithin(all, room);
  const isShortened = messages.length < all.length;
  const isForgetful = earlierTokens(messages) < earlierTokens(all);
  const missingTools = allTools.length - tools.length;
  const next = { model, system, room, isShortened, isForgetful, missingTools };
  return { ...next, request: { ...request, messages } };
}
