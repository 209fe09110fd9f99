import { createStore } from '../../lib/store.ts';
import { appConfig } from '../bridge.ts';
import type { RecipeParamsResponse, RequestRecipeParams } from '../records/notifications.ts';
import type { RecipeParameter } from '../records/recipes.ts';
import { type AgentQuestion, followQuestion } from '../session/sessions.ts';

interface RecipeParamsRequest {
  readonly id: string;
  readonly sessionId: string;
  readonly parameters: readonly RecipeParameter[];
  /** What a recipe link already said, by parameter key. */
  readonly initialValues: Readonly<Record<string, string>>;
}

interface PendingRequest extends AgentQuestion {
  request: RecipeParamsRequest;
  readonly scopeId: string | undefined;
  readonly answer: (response: RecipeParamsResponse) => void;
}

interface ParameterScope {
  readonly values: Readonly<Record<string, string>>;
  /** The first session that asks; no other gets the values. */
  sessionId?: string;
}

const pending = new Map<string, PendingRequest>();
const scopes = new Map<string, ParameterScope>();
let windowParametersTaken = false;
const published = createStore<readonly RecipeParamsRequest[]>([]);

/** The open questions, oldest first; a new list with every change. */
export const getRecipeParamRequests = published.get;
export const subscribeRecipeParamRequests = published.subscribe;

interface ConfiguredRecipeParamScope {
  readonly id: string;
  /** Forgets the values; call it when the session is created or has failed. */
  readonly finish: () => void;
}

/**
 * Keeps the values of a recipe link for the one session that is created from it. Without `values`
 * the window's own are used, once.
 */
export function createConfiguredRecipeParamScope(
  values?: Readonly<Record<string, string>>,
): ConfiguredRecipeParamScope | undefined {
  const given = values ?? takeWindowParameters();
  if (!given || Object.keys(given).length === 0) return undefined;
  const id = `configured_recipe_parameters_${crypto.randomUUID()}`;
  scopes.set(id, { values: { ...given } });
  const finish = () => {
    if (dropScope(id)) publish();
  };
  return { id, finish };
}

function takeWindowParameters(): Readonly<Record<string, string>> | undefined {
  if (windowParametersTaken) return undefined;
  windowParametersTaken = true;
  return appConfig.get('recipeParameters');
}

function resolveRecipeParamScopeValues(params: RequestRecipeParams): {
  values: Record<string, string>;
  scopeId?: string;
} {
  const { sessionId, parameters, parameterScopeId } = params;
  const scope = parameterScopeId ? scopes.get(parameterScopeId) : undefined;
  if (!parameterScopeId || !scope || (scope.sessionId ?? sessionId) !== sessionId) {
    return { values: {} };
  }
  scope.sessionId = sessionId;
  // A link must not choose which file is read.
  const files = new Set(
    parameters.filter(({ input_type }) => input_type === 'file').map(({ key }) => key),
  );
  const values = Object.entries(scope.values).filter(([key]) => !files.has(key));
  return { values: Object.fromEntries(values), scopeId: parameterScopeId };
}

/** Waits for the user to fill in the parameters of a recipe. */
export function handleRecipeParamsRequest(
  params: RequestRecipeParams,
  signal?: AbortSignal,
): Promise<RecipeParamsResponse> {
  const { values: initialValues, scopeId } = resolveRecipeParamScopeValues(params);
  const { sessionId, parameters } = params;
  const lost = [...pending.values()].find(
    (entry) =>
      entry.isLost &&
      entry.request.sessionId === sessionId &&
      JSON.stringify(entry.request.parameters) === JSON.stringify(parameters),
  );
  // Under its old id the dialog keeps what the user has filled in.
  const id = lost?.request.id ?? `acp_recipe_params_${crypto.randomUUID()}`;
  const { promise, resolve } = Promise.withResolvers<RecipeParamsResponse>();
  const request = lost?.request ?? { id, sessionId, parameters, initialValues };
  const asked: PendingRequest = { request, isLost: false, scopeId, answer: resolve };
  pending.set(id, asked);
  publish();
  const giveUp = () => {
    if (pending.get(id) === asked) cancelRecipeParams(id);
  };
  followQuestion(sessionId, asked, signal, giveUp);
  return promise;
}

/** False when the question is not open any more. */
export function submitRecipeParams(id: string, values: Record<string, string>): boolean {
  return !pending.get(id)?.isLost && close(id, { action: 'submit', values });
}

export function cancelRecipeParams(id: string): void {
  close(id, { action: 'cancel' });
}

function close(id: string, response: RecipeParamsResponse): boolean {
  const entry = pending.get(id);
  if (!entry) return false;
  pending.delete(id);
  if (entry.scopeId) dropScope(entry.scopeId);
  publish();
  entry.answer(response);
  return true;
}

/** The values serve one answer: other questions of the scope lose them. True when one did. */
function dropScope(scopeId: string): boolean {
  if (!scopes.delete(scopeId)) return false;
  const sharing = [...pending.values()].filter((entry) => entry.scopeId === scopeId);
  for (const entry of sharing) entry.request = { ...entry.request, initialValues: {} };
  return sharing.length > 0;
}

function publish(): void {
  published.set([...pending.values()].map(({ request }) => request));
}
