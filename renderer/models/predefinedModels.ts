/*
 * Reads a JSON list of models from the app configuration, checks its shape and looks up display
 * names and subtexts in it. The lookups go through `readPredefinedModels`, which parses again only
 * when the configured text has changed.
 */
import { appConfig } from '../agent/bridge.ts';
import { z } from '../agent/records/zod.ts';

const predefinedModel = z.looseObject({
  name: z.string(),
  provider: z.string(),
  alias: z.string().optional(),
  subtext: z.string().optional(),
  reasoning: z.boolean().optional(),
  id: z.union([z.string(), z.number()]).optional(),
  context_limit: z.number().int().optional(),
  request_params: z.looseObject({ thinking_effort: z.string().optional() }).optional(),
});
export type PredefinedModel = z.infer<typeof predefinedModel>;

let known: { text: string; models: PredefinedModel[] } | undefined;

/** The models that this installation offers instead of the providers' own lists. */
export function readPredefinedModels(): readonly PredefinedModel[] {
  const text = appConfig.get('NIMBREL_PREDEFINED_MODELS') ?? '';
  if (known?.text === text) return known.models;
  // Storing the empty list before parsing means that broken text warns once; later calls with the
  // same text get the empty list. A single entry without `name` fails the whole list.
  known = { text, models: [] };
  if (!text) return known.models;
  try {
    known.models = z.array(predefinedModel).parse(JSON.parse(text));
  } catch (error) {
    console.warn('Failed to parse NIMBREL_PREDEFINED_MODELS environment variable:', error);
  }
  return known.models;
}

export const hasPredefinedModels = (): boolean => readPredefinedModels().length > 0;

const findPredefined = (id: string) => readPredefinedModels().find(({ name }) => name === id);

export function modelDisplayName(id: string): string {
  if (id === 'nemotron-3-ultra-550b-a55b') return 'Nemotron 3 Ultra';
  // An empty alias also falls back to the id.
  return findPredefined(id)?.alias || id;
}

export const modelSubtext = (id: string): string => findPredefined(id)?.subtext ?? '';
