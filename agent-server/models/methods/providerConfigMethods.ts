/*
 * Reads, saves and clears the settings of one provider, signs in to the hub and tests whether a
 * provider answers. Secrets are masked on reading and checked on saving. After a save the provider
 * is loaded again, and its models are awaited for a limited time.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import { SECRET_MASK } from '../../config/records.ts';
import { messageOf, type MethodTable } from '../../contracts.ts';
import type { Providers } from '../directory.ts';
import { canRefresh } from '../inventory.ts';
import { forgetTokenEnd, HUB_PROVIDER, HUB_TOKEN, signInToHub } from '../local/hubSignIn.ts';
import { checkHeader, typedText } from './typedText.ts';

/** How long saving a provider waits for its models, so that the next screen can show them. */
const FIRST_MODELS_MS = 5_000;

const one = z.object({ providerId: z.string() });
const filled = one.extend({ fields: z.array(z.object({ key: z.string(), value: typedText })) });

export function providerConfigMethods(providers: Providers): MethodTable {
  const { settings, inventories, config } = providers;
  return {
    async 'providers/config/read'(params) {
      const provider = await settings.get(one.parse(params).providerId);
      const fields = provider.settings.map(({ name, secret, required }) => {
        const value = provider.storedSecrets.includes(name) ? SECRET_MASK : provider.values[name];
        const isSet = value !== undefined;
        return { key: name, value: value ?? null, isSet, isSecret: secret, required };
      });
      return { fields };
    },
    async 'providers/config/save'(params) {
      const { providerId, fields } = filled.parse(params);
      const before = await settings.get(providerId);
      const values: Record<string, string> = {};
      // Blank values are skipped, so an emptied field counts as not given and can still receive
      // its default below.
      for (const { key, value } of fields) if (value) values[key] = value;
      // One pass checks each secret and fills in missing defaults, all before the save, so a
      // refused key leaves nothing stored. `??=` lets a typed value win over the default.
      for (const { name, secret, required, ...setting } of before.settings) {
        if (secret) checkHeader('API 密钥', values[name] ?? '');
        // Saving without a value says that the usual one will do.
        if (required && setting.default && !before.values[name]) values[name] ??= setting.default;
      }
      await settings.save(before, values);
      if (values[HUB_TOKEN]) await forgetTokenEnd(config);
      const provider = await settings.get(providerId);
      if (canRefresh(provider) && provider.configured) {
        // A refresh that outlasts the limit keeps running after the answer is sent.
        await Promise.race([inventories.refresh(provider), sleep(FIRST_MODELS_MS)]);
      }
      return { status: await settings.status(providerId) };
    },
    async 'providers/config/delete'(params) {
      const provider = await settings.get(one.parse(params).providerId);
      // Maps each declared setting to undefined, which stands for removal; the provider itself
      // stays.
      const names = provider.settings.map(({ name }) => [name, undefined]);
      await settings.save(provider, Object.fromEntries(names));
      if (provider.id === HUB_PROVIDER) await forgetTokenEnd(config);
      return { status: await settings.status(provider.id) };
    },
    async 'providers/config/authenticate'(params) {
      const { providerId } = one.parse(params);
      if (providerId !== HUB_PROVIDER) {
        throw new Error('这个服务商不支持在浏览器中登录，请到 设置 → 模型 填写它的 API 密钥。');
      }
      await signInToHub(config);
      return { status: { providerId, isConfigured: true } };
    },
    async 'providers/readiness/check'(params) {
      // An unknown id rejects here and fails the request; only a failed check is answered with
      // `ready: false`.
      const { id: providerId } = await settings.get(one.parse(params).providerId);
      return providers.check(providerId).then(
        () => ({ providerId, ready: true }),
        (error) => ({ providerId, ready: false, error: messageOf(error) }),
      );
    },
  };
}
