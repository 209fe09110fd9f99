import { RequestError } from '@agentclientprotocol/sdk/unstable';
import { ZodError, prettifyError } from 'zod';
import { ModelError, messageOf } from '../contracts.ts';
import { RecipeCancelledError } from '../recipes/startRecipe.ts';
import { BrokenTurnError } from '../turn/turn.ts';
import { translate } from '../texts/translate.ts';

const INTERNAL_ERROR = -32603;
const INVALID_PARAMS = -32602;
/** Windows show their own sign-in text for it. */
const SIGN_IN_NEEDED = -32000;

/** The message is what the user reads; `data` only tells windows what to do besides. */
export function toRequestError(error: unknown): RequestError {
  if (error instanceof RequestError) return error;
  if (error instanceof ZodError) return new RequestError(INVALID_PARAMS, prettifyError(error));
  const message = translate(messageOf(error));
  if (error instanceof BrokenTurnError) {
    return new RequestError(INTERNAL_ERROR, message, { reason: 'turn_failed' });
  }
  if (error instanceof RecipeCancelledError) {
    return new RequestError(INTERNAL_ERROR, message, { reason: 'recipe_params_cancelled' });
  }
  if (error instanceof ModelError && error.kind === 'sign-in') {
    return new RequestError(SIGN_IN_NEEDED, message);
  }
  if (error instanceof ModelError && error.kind === 'credits') {
    const url = error.details.url !== undefined && { url: error.details.url };
    return new RequestError(INTERNAL_ERROR, message, { reason: 'credits_exhausted', ...url });
  }
  return new RequestError(INTERNAL_ERROR, message);
}
