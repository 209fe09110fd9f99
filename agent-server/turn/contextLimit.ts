import { type ChosenModel, ModelError, type ModelRequest, type Tries } from '../contracts.ts';
import { TOO_LONG } from '../models/refusals.ts';
import type { LiveSession } from '../sessions/liveSession.ts';
import { mustGet } from '../sessions/sessionStore.ts';
import { conversationTokens, requestTokens } from './modelMessages.ts';
import type { TurnServices } from './services.ts';

/** What a model is believed to take of a request that it found too long without saying more. */
const SHARE_OF_REFUSED = 0.75;

/** Every request is paid for, and each of those who ask again judges a refusal anew. */
export const MOST_TRIES = 10;

/** Counted in tokens. Shorter requests are refused for another reason. */
const LONG = 6_000;
const SHORT = 500;
const TOO_SMALL = '模型的上下文太小，放不下助手的说明和这条消息';

export interface PreparedRequest {
  model: ChosenModel;
  request: ModelRequest;
  /** Undoes what was stored to make it shorter. */
  takeBack?: () => void;
}

/** The session's model, with the smaller context that it has shown to have. */
export async function chooseModel(
  { store, providers }: TurnServices,
  session: LiveSession,
): Promise<ChosenModel> {
  const stored = mustGet(store, session.id);
  const chosen = await providers.choose(stored.provider, stored.model);
  const found = session.foundLimit;
  if (found?.provider !== chosen.provider || found.model !== chosen.model) return chosen;
  const contextLimit = Math.min(found.contextLimit, chosen.contextLimit || Infinity);
  return { ...chosen, contextLimit };
}

/** Where no shorter conversation would help, the server's own words may. */
function tooLong(error: ModelError, { messages }: ModelRequest): ModelError {
  if (conversationTokens(messages) >= SHORT) return error;
  const { message, kind, details } = error;
  return new ModelError(message.replace(TOO_LONG, TOO_SMALL), kind, details);
}

/** Some providers refuse a long conversation without a word about its length. */
function isMaybeTooLong({ kind, details }: ModelError, { messages }: ModelRequest): boolean {
  return kind === 'other' && details.refused === 'form' && conversationTokens(messages) > LONG;
}

/**
 * Sends what `prepare` gives. Limits are often assumed and lengths only estimated, so a model that
 * finds it too long gets one prepared for a smaller limit, which the session keeps. A refusal that
 * does not name the length is tried once as one that does, and leaves nothing behind if it is none.
 * Whatever is refused, no more than `MOST_TRIES` requests leave.
 */
export async function askWithinContext<Prepared extends PreparedRequest, Result>(
  session: LiveSession,
  prepare: (isTrial: boolean) => Promise<Prepared>,
  ask: (prepared: Prepared) => Promise<Result>,
): Promise<Result> {
  const { tries: whole } = session;
  // A summary is part of the question that needs it, for which one try stays.
  const tries = { left: whole ? whole.left - 1 : MOST_TRIES };
  if (tries.left === 0) throw new Error('No try is left for a summary.');
  session.tries = tries;
  try {
    return await askShorter(session, tries, prepare, (prepared) =>
      ask({ ...prepared, request: { ...prepared.request, tries } }),
    );
  } finally {
    if (whole) whole.left = tries.left + 1;
    session.tries = whole;
  }
}

async function askShorter<Prepared extends PreparedRequest, Result>(
  session: LiveSession,
  tries: Tries,
  prepare: (isTrial: boolean) => Promise<Prepared>,
  ask: (prepared: Prepared) => Promise<Result>,
): Promise<Result> {
  const limitBefore = session.foundLimit;
  let unexplained: ModelError | undefined;
  for (let prepared = await prepare(false); ;) {
    try {
      return await ask(prepared);
    } catch (error) {
      const isTooLong = error instanceof ModelError && error.kind === 'context';
      const isMaybe =
        !unexplained && error instanceof ModelError && isMaybeTooLong(error, prepared.request);
      if (!isTooLong && !isMaybe) {
        if (!unexplained) throw error;
        session.foundLimit = limitBefore;
        prepared.takeBack?.();
        throw error instanceof ModelError && error.details.refused ? unexplained : error;
      }
      if (isMaybe) unexplained = error;
      // The next message goes on from the limit found so far.
      if (tries.left === 0) throw tooLong(error, prepared.request);
      const refused = requestTokens(prepared.request);
      const named = error.details.contextLimit ?? Infinity;
      const contextLimit = named < refused ? named : Math.ceil(refused * SHARE_OF_REFUSED);
      const { provider, model } = prepared.model;
      session.foundLimit = { provider, model, contextLimit };
      prepared = await prepare(isMaybe);
      if (requestTokens(prepared.request) < refused) continue;
      // What cannot be made shorter is what the user has just said; it tells nothing of the limit.
      session.foundLimit = limitBefore;
      prepared.takeBack?.();
      throw tooLong(error, prepared.request);
    }
  }
}
