import { anyMap, z } from '../records/zod.ts';

const CREDITS_EXHAUSTED = 'credits_exhausted';
const TURN_FAILED = 'turn_failed';
const RECIPE_PARAMS_CANCELLED = 'recipe_params_cancelled';
/** The agent's error code for a provider that is not signed in. */
const NOT_SIGNED_IN = -32000;
const METHOD_NOT_FOUND = -32601;

export class RecipeParameterScopesUnsupportedError extends Error {
  override readonly name = 'RecipeParameterScopesUnsupportedError';
  constructor() {
    super(
      'The connected Nimbrel server does not support securely scoped deeplink recipe parameters. Update the server and try again.',
    );
  }
}

export class RecipeDeclinedError extends Error {
  override readonly name = 'RecipeDeclinedError';
  constructor() {
    super('Recipe was not trusted by the user');
  }
}

export const isRecipeParameterScopesUnsupportedError = (error: unknown): boolean =>
  error instanceof RecipeParameterScopesUnsupportedError;

export const isRecipeDeclinedError = (error: unknown): boolean =>
  error instanceof RecipeDeclinedError;

interface JsonRpcError {
  readonly code?: unknown;
  readonly message?: unknown;
  readonly data?: unknown;
}

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;

/** The JSON-RPC record of a failed call, which some layers wrap in an `error` field. */
function jsonRpcErrorOf(error: unknown): JsonRpcError {
  if (!isObject(error)) return {};
  return 'error' in error && isObject(error.error) ? error.error : error;
}

/** The agent's own words: text `data` replaces the message. */
function agentTextOf(error: unknown): string | undefined {
  const { data, message } = jsonRpcErrorOf(error);
  if (typeof data === 'string') return data;
  return typeof message === 'string' ? message : undefined;
}

export function getErrorMessage(error: unknown, fallback?: string): string {
  const { data } = jsonRpcErrorOf(error);
  if (typeof data === 'string') return data;
  if (error instanceof Error) return error.message;
  if (isObject(error) && 'message' in error) return String(error.message);
  return fallback || String(error);
}

/** What the agent said when it answered a request with an error; nothing when it did not answer. */
export const getAgentAnswer = (error: unknown): string | undefined =>
  typeof jsonRpcErrorOf(error).code === 'number' ? agentTextOf(error) : undefined;

/** Forgives requests that another agent server may not know, and that one can do without. */
export function passOverUnknownMethod(error: unknown): undefined {
  if (jsonRpcErrorOf(error).code !== METHOD_NOT_FOUND) throw error;
}

/** Carries the agent's text, or `fallback` when it gave none. */
export function toAgentError(error: unknown, fallback: string): Error {
  const text = agentTextOf(error);
  if (text) return new Error(text, { cause: error });
  return error instanceof Error ? error : new Error(fallback, { cause: error });
}

function reasonOf(error: unknown): unknown {
  return anyMap.safeParse(jsonRpcErrorOf(error).data).data?.['reason'];
}

export interface CreditsExhaustedInfo {
  readonly message: string;
  /** Where credits can be bought. */
  readonly url?: string;
}

const creditsExhausted = z.object({
  message: z.string(),
  data: z.object({ reason: z.literal(CREDITS_EXHAUSTED), url: z.unknown().optional() }),
});

export function getCreditsExhaustedInfo(error: unknown): CreditsExhaustedInfo | null {
  const { message, data } = jsonRpcErrorOf(error);
  const found = creditsExhausted.safeParse({ message, data }).data;
  if (!found) return null;
  const { url } = found.data;
  return typeof url === 'string' ? { message: found.message, url } : { message: found.message };
}

/** The turn broke after the agent had already told the user why. */
export const isTurnFailedError = (error: unknown): boolean => reasonOf(error) === TURN_FAILED;

export const isRecipeParamsCancelledError = (error: unknown): boolean =>
  reasonOf(error) === RECIPE_PARAMS_CANCELLED;

export function getProviderErrorMessage(error: unknown): string {
  return jsonRpcErrorOf(error).code === NOT_SIGNED_IN
    ? 'Sign in to your provider, then try again.'
    : getErrorMessage(error);
}

/** `my_new-app` becomes `My New App`. */
export function toTitleCase(text: string): string {
  return text
    .split(/[-_\s]+/)
    .filter(Boolean)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase())
    .join(' ');
}
