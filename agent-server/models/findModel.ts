import type { ProviderDirectory } from '../contracts.ts';

interface WantedModel {
  nimbrel_provider?: string | null | undefined;
  nimbrel_model?: string | null | undefined;
}

/** The named model, or the first one of the named provider, when this installation has it. */
export async function findModel(
  providers: ProviderDirectory,
  wanted: WantedModel | null | undefined,
): Promise<{ provider: string; model: string } | undefined> {
  const { nimbrel_provider: provider, nimbrel_model: model } = wanted ?? {};
  const chosen = provider && (await providers.choose(provider, model ?? '').catch(() => undefined));
  return chosen ? { provider: chosen.provider, model: chosen.model } : undefined;
}
