import { z } from 'zod';
import type { MethodTable } from '../../contracts.ts';
import type { Providers } from '../directory.ts';
import { HUB_PROVIDER, HUB_TOKEN, hubToken, signOutOfHub } from '../local/hubSignIn.ts';

/** The access to the model hub: for its files and its answers. */
const hubAccess = {
  id: 'provider_cache:huggingface',
  provider: HUB_PROVIDER,
  providerDisplayName: 'Hugging Face',
  name: HUB_TOKEN,
  storage: 'provider_cache',
  configured: true,
};

export function providerSecretMethods({ settings, config }: Providers): MethodTable {
  async function storedKeys() {
    const stored = await config.storedSecrets();
    return (await settings.list()).flatMap((provider) =>
      provider.settings
        .filter(({ name, secret }) => secret && name !== HUB_TOKEN && stored.includes(name))
        .map(({ name }) => ({
          id: `secret_store:${name}`,
          provider: provider.id,
          providerDisplayName: provider.name,
          name,
          storage: 'secret_store',
          configured: provider.configured,
          canDelete: true,
        })),
    );
  }

  return {
    async 'providers/secrets/list'() {
      const secrets = await storedKeys();
      if (await hubToken(config)) {
        // A token of the environment is not ours.
        const canDelete = (await config.storedSecrets()).includes(HUB_TOKEN);
        secrets.push({ ...hubAccess, canDelete });
      }
      const alike = { status: 'unknown', hasSecret: true, canConfigure: false };
      return { secrets: secrets.map((secret) => ({ ...secret, ...alike })) };
    },
    async 'providers/secrets/delete'(params) {
      const { id } = z.object({ id: z.string() }).parse(params);
      const key = (await storedKeys()).find((stored) => stored.id === id);
      if (key) await config.changeSecrets({ [key.name]: undefined });
      else if (id === hubAccess.id) await signOutOfHub(config);
      else throw new Error('没有找到这个凭据。');
      return {};
    },
  };
}
