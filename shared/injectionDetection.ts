/** What an organisation sets in the environment, read alike by the settings and by the agent. */

/** The position in which a switch is locked; any other text leaves it to the user. */
export function readOverride(text: string | undefined): boolean | undefined {
  return text === 'true' || text === 'false' ? text === 'true' : undefined;
}

export interface ClassifierModel {
  name: string;
  endpoint?: string;
}

/** The models of one type that the JSON text of a mapping names, in its order. */
export function classifierModels(
  mapping: string | undefined,
  type: 'prompt' | 'command',
): ClassifierModel[] {
  try {
    const entries: Record<string, Record<string, unknown> | null> = JSON.parse(mapping ?? '{}');
    return Object.entries(entries).flatMap(([name, entry]) => {
      if (entry?.['model_type'] !== type) return [];
      const endpoint = entry['endpoint'];
      return [{ name, ...(typeof endpoint === 'string' && { endpoint }) }];
    });
  } catch {
    return [];
  }
}

export const DEFAULT_DETECTION_THRESHOLD = 0.8;
