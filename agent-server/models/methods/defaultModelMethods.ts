import { z } from 'zod';
import type { MethodTable } from '../../contracts.ts';
import type { Providers } from '../directory.ts';

const chosen = z.object({ providerId: z.string(), modelId: z.string().nullish() });

export function defaultModelMethods(providers: Providers): MethodTable {
  /** Without a choice the window takes the one it was given, or asks its user to set one up. */
  async function read() {
    const choice = await providers.chosenDefault();
    return { providerId: choice?.provider || null, modelId: choice?.model || null };
  }

  async function store(NIMBREL_PROVIDER?: string, NIMBREL_MODEL?: string) {
    await providers.config.change({ NIMBREL_PROVIDER, NIMBREL_MODEL });
    return read();
  }

  return {
    'defaults/read': read,
    async 'defaults/save'(params) {
      const { providerId, modelId } = chosen.parse(params);
      await providers.settings.get(providerId);
      return store(providerId, modelId || undefined);
    },
    'defaults/clear': () => store(),
  };
}
