/*
 * Answers requests about settings, secrets, extensions and preferences by calling the
 * configuration store. Handlers that take parameters parse them with a schema first, so malformed
 * input is rejected before the store is touched. `isSecret` decides whether a key goes to the
 * secrets or to the plain settings. Preferences are no storage of their own: they are translated
 * to setting names on the way in and out.
 */
import { z } from 'zod';
import type { ExtensionRecord, MethodTable } from '../contracts.ts';
import { isExtensionRecord, SECRET_MASK } from './records.ts';
import type { WritableConfigStore } from './store.ts';
import { settingValue } from './settingValue.ts';

/** Settings that the window also reads as preferences; each has one value under both names. */
const preferences = {
  autoCompactThreshold: 'NIMBREL_AUTO_COMPACT_THRESHOLD',
  nimbrelThinkingEffort: 'NIMBREL_THINKING_EFFORT',
  voiceAutoSubmitPhrases: 'voice_auto_submit_phrases',
  voiceDictationProvider: 'voice_dictation_provider',
  voiceDictationPreferredMic: 'voice_dictation_preferred_mic',
} as const;

/**
 * Built from the table above, so a new row there is accepted by both preference methods. One
 * unknown key fails the whole request.
 */
const preferenceKey = z.enum(Object.keys(preferences) as (keyof typeof preferences)[]);
/**
 * A request that leaves out `isSecret` is about a plain setting, never about a secret.
 */
const keyed = z.object({ key: z.string().min(1), isSecret: z.boolean().default(false) });
const extension = z.custom<ExtensionRecord>(isExtensionRecord, 'The extension has no name.');

export function configMethods(store: WritableConfigStore): MethodTable {
  return {
    async 'config/read'(params) {
      const { key, isSecret } = keyed.parse(params);
      // The value of a secret does not leave through here: the answer is the mask when it is set
      // and null when not.
      if (isSecret) return { value: (await store.hasSecret(key)) ? SECRET_MASK : null };
      return { value: (await store.read(key)) ?? null };
    },
    async 'config/upsert'(params) {
      const { key, isSecret } = keyed.parse(params);
      const { value } = params;
      // A secret must be a string. Null or a missing value throws here, so an upsert cannot turn
      // into a removal by accident.
      if (isSecret) await store.changeSecrets({ [key]: z.string().parse(value) });
      else await store.change({ [key]: settingValue(key, value) });
      return {};
    },
    async 'config/remove'(params) {
      const { key, isSecret } = keyed.parse(params);
      await (isSecret
        ? store.changeSecrets({ [key]: undefined })
        : store.change({ [key]: undefined }));
      return {};
    },
    /** Tells where a key would be stored that the user types now. */
    'config/secrets/place': async () => ({ place: await store.secretsPlace() }),
    'config/read-all': async () => ({ config: await store.readAll() }),
    async 'config/extensions/list'() {
      // The `configKey` given out here is what the methods for removing and enabling take.
      const extensions = (await store.extensions()).map(({ key, enabled, record }) => ({
        extension: record,
        enabled,
        configKey: key,
      }));
      return { extensions, warnings: [] };
    },
    async 'config/extensions/add'(params) {
      const added = z.object({ extension, enabled: z.boolean().default(false) }).parse(params);
      await store.saveExtension(added.extension, added.enabled);
      return {};
    },
    async 'config/extensions/remove'(params) {
      await store.removeExtension(z.object({ configKey: z.string() }).parse(params).configKey);
      return {};
    },
    async 'config/extensions/set-enabled'(params) {
      const known = z.object({ configKey: z.string(), enabled: z.boolean() });
      const { configKey, enabled } = known.parse(params);
      const found = await store.enableExtension(configKey, enabled);
      if (!found) throw new Error(`没有扩展“${configKey}”。`);
      return {};
    },
    async 'preferences/read'(params) {
      const { keys } = z.object({ keys: z.array(preferenceKey).default([]) }).parse(params);
      const config = await store.readAll();
      // No keys means all of them: `{}` is answered with every preference, and those not set have
      // null.
      const wanted = keys.length > 0 ? keys : preferenceKey.options;
      return { values: wanted.map((key) => ({ key, value: config[preferences[key]] ?? null })) };
    },
    async 'preferences/save'(params) {
      const value = z.object({ key: preferenceKey, value: z.unknown() });
      const { values } = z.object({ values: z.array(value).default([]) }).parse(params);
      // All values are converted before the single change below, so one that throws leaves none
      // saved. If a key comes twice, the later value wins.
      const entries = values.map(({ key, value }) => {
        const name = preferences[key];
        return [name, settingValue(name, value)];
      });
      await store.change(Object.fromEntries(entries));
      return {};
    },
  };
}
