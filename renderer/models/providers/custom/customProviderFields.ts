/*
 * Turns a stored custom provider into the state of an editing form and back again. toFields fills
 * the form, findFaults tells which inputs still block saving, and toRequest builds what is sent.
 * The last two take the stored provider again, because the form holds neither its key nor the
 * settings that it does not show.
 */
import type { CustomProviderRequest } from '../../../agent/providers/providers.ts';
import { findPairFault, type Pair } from '../../../shell/ui/pairs.ts';

/** The forms in which stored providers name the engines, with the form's own names. */
const customProviderEngines: ReadonlyMap<string, string> = new Map([
  ['openai', 'openai_compatible'],
  ['openai_compatible', 'openai_compatible'],
  ['anthropic', 'anthropic_compatible'],
  ['anthropic_compatible', 'anthropic_compatible'],
  ['ollama', 'ollama_compatible'],
  ['ollama_compatible', 'ollama_compatible'],
]);

/**
 * Case and outer spaces do not count: ' Anthropic ' gives 'anthropic_compatible'. An unknown or
 * empty name gives 'openai_compatible', which is therefore also the engine of a new provider in
 * toFields.
 */
export function normalizeProviderEngine(engine: string): string {
  return customProviderEngines.get(engine.trim().toLowerCase()) ?? 'openai_compatible';
}

export interface CustomProviderFields {
  engine: string;
  displayName: string;
  apiUrl: string;
  basePath: string;
  requiresAuth: boolean;
  apiKey: string;
  /** The names stand between commas. */
  models: string;
  supportsStreaming: boolean;
  toolshim: boolean;
  headers: readonly Pair[];
  /** Typed and not yet added to the others. */
  newHeader: Pair;
}

export function toFields(stored: CustomProviderRequest | undefined): CustomProviderFields {
  const headers = Object.entries(stored?.headers ?? {});
  return {
    engine: normalizeProviderEngine(stored?.engine ?? ''),
    displayName: stored?.display_name ?? '',
    apiUrl: stored?.api_url ?? '',
    basePath: stored?.base_path ?? '',
    requiresAuth: stored?.requires_auth ?? false,
    apiKey: '',
    models: stored?.models.join(', ') ?? '',
    supportsStreaming: stored?.supports_streaming ?? true,
    toolshim: stored?.toolshim ?? false,
    headers: headers.map(([key, value]) => ({ key, value })),
    newHeader: { key: '', value: '' },
  };
}

/**
 * Full-width and ideographic commas separate names too. Blank parts fall away, so ' one ,,
 * two，three' gives ['one', 'two', 'three']. Repeated names stay.
 */
const listModels = (text: string): string[] =>
  text
    .split(/[,，、]/)
    .map((name) => name.trim())
    .filter(Boolean);

export type FieldFault = 'displayName' | 'apiUrl' | 'apiKey' | 'models';

/** The fields that must still be filled in. */
export function findFaults(
  fields: CustomProviderFields,
  stored: CustomProviderRequest | undefined,
): FieldFault[] {
  // The Record type demands an entry for each FieldFault, so a new fault without a rule here does
  // not compile.
  const isEmpty: Record<FieldFault, boolean> = {
    displayName: !fields.displayName.trim(),
    apiUrl: !fields.apiUrl.trim(),
    // A stored key stays when none is typed.
    apiKey: fields.requiresAuth && !fields.apiKey && !stored?.requires_auth,
    models: listModels(fields.models).length === 0,
  };
  // This list sets the order of the result. A fault missing from it would be tested above but
  // never reported.
  const all: FieldFault[] = ['displayName', 'apiUrl', 'apiKey', 'models'];
  return all.filter((fault) => isEmpty[fault]);
}

export function toRequest(
  fields: CustomProviderFields,
  stored: CustomProviderRequest | undefined,
): CustomProviderRequest {
  const { headers, newHeader } = fields;
  // A header still in the input row counts only when findPairFault has nothing against it. A
  // half-filled or repeated one is left out without stopping the save.
  const isComplete = !findPairFault(newHeader, headers);
  // Rows already in the list are checked again, since a row whose name or value is blank after
  // trimming must not be sent.
  const rows = (isComplete ? [...headers, newHeader] : headers)
    .map(({ key, value }) => [key.trim(), value.trim()])
    .filter(([key, value]) => key && value);
  return {
    engine: fields.engine,
    display_name: fields.displayName,
    api_url: fields.apiUrl,
    api_key: fields.apiKey,
    models: listModels(fields.models),
    supports_streaming: fields.supportsStreaming,
    toolshim: fields.toolshim,
    requires_auth: fields.requiresAuth,
    headers: Object.fromEntries(rows),
    ...(stored?.catalog_provider_id && { catalog_provider_id: stored.catalog_provider_id }),
    ...(fields.basePath && { base_path: fields.basePath }),
    // The form does not show this: whoever made the provider has set it.
    preserves_thinking: stored?.preserves_thinking,
  };
}
