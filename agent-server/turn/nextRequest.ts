import type { ChosenModel, ModelRequest } from '../contracts.ts';
import type { LiveSession } from '../sessions/liveSession.ts';
import { mustGet } from '../sessions/sessionStore.ts';
import { latestWithin, toModelMessages } from './modelMessages.ts';
import { type ExtensionInstructions, type PromptSection, systemPrompt } from './systemPrompt.ts';
import type { TurnServices } from './services.ts';

/** The part of the context window for the conversation; the rest is for tools and the answer. */
const CONVERSATION_SHARE = 0.8;

export interface NextRequest {
  model: ChosenModel;
  request: ModelRequest;
  /** What `request.system` is joined of. */
  system: readonly PromptSection[];
  /** The oldest messages did not fit. */
  isShortened: boolean;
}

/** What the model is asked next in a session, as things stand. `room` is for the conversation. */
export async function buildNextRequest(
  { store, config, providers }: TurnServices,
  session: LiveSession,
  instructions: readonly ExtensionInstructions[],
  room?: number,
): Promise<NextRequest> {
  const stored = mustGet(store, session.id);
  const model = await providers.choose(stored.provider, stored.model);
  const tools = session.extensions.tools();
  const system = await systemPrompt(stored, tools, instructions);
  const effort = stored.thinkingEffort ?? (await config.read('NIMBREL_THINKING_EFFORT'));
  const all = toModelMessages(store.messages(session.id), model.seesImages);
  const most = room ?? model.contextLimit * CONVERSATION_SHARE;
  const messages = most > 0 ? latestWithin(all, most) : all;
  return {
    model,
    system,
    isShortened: messages.length < all.length,
    request: {
      model: model.model,
      system: system.map(({ text }) => text).join('\n\n'),
      messages,
      tools,
      ...(typeof effort === 'string' && { thinkingEffort: effort }),
    },
  };
}
