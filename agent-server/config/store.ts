/*
 * Reads and changes the configuration in config.yaml, the prompt texts beside it and, through the
 * secret store, the secrets, all below one root directory. Readings turn the whole text into plain
 * entries; changes go through changeFile, whose callback gets the present text and answers the new
 * one, or undefined to leave the file alone. Configuration changes edit the YAML document rather
 * than plain entries, so comments and unknown keys survive. The extensions are merged at each
 * reading from the file and a built-in list, which is why removing a built-in one needs a mark in
 * the file.
 */
import { constants, copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { isMap, type Document } from 'yaml';
import type { ConfigStore, ExtensionRecord, JsonObject } from '../contracts.ts';
import { rm } from './busyFiles.ts';
import { changeFile, readTextFile } from './changeFile.ts';
import { withoutOwnSecrets } from './environment.ts';
import { extensionKey, isExtensionRecord } from './records.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { chosenKeychain, openSecretStore, type SecretStore } from './secretStore.ts';
import { assign, entriesOf, entriesReader, parse, soundEntries, write } from './yamlFile.ts';

export interface ConfiguredExtension {
  key: string;
  enabled: boolean;
  record: ExtensionRecord;
}

/** The configuration with the ways to change it. Each call reads the files anew. */
export interface WritableConfigStore extends ConfigStore {
  /**
   * Without a configuration that can be read no window would open. Keeps a faulty one beside, goes on
   * with its sound entries, and answers where it is kept.
   */
  setAsideFaulty(): Promise<string | undefined>;
  /** Sets the given keys together; undefined removes a key. */
  change(values: JsonObject): Promise<void>;
  changeSecrets: SecretStore['change'];
  /** The names of the secrets in the secret store, not those of the environment. */
  storedSecrets: SecretStore['names'];
  /** Whether `secret` will find one; answers also while the keychain is locked. */
  hasSecret(key: string): Promise<boolean>;
  secretsPlace: SecretStore['place'];
  takeOverSecrets: SecretStore['takeOver'];
  extensions(): Promise<ConfiguredExtension[]>;
  /** Replaces the entry of the same key. */
  saveExtension(record: ExtensionRecord, enabled: boolean): Promise<void>;
  /** Answers false when there is no such extension. */
  enableExtension(key: string, enabled: boolean): Promise<boolean>;
  removeExtension(key: string): Promise<void>;
  /** Undefined brings the template's own text back. */
  changePrompt(name: string, text: string | undefined): Promise<void>;
}

/** What a new installation starts with. The window adds its own extensions. */
const FRESH_CONFIG = 'NIMBREL_MODE: approve\n';

/** Extensions that every installation has, whether or not a window has written them. */
const ownExtensions: ExtensionRecord[] = [
  {
    type: 'builtin',
    name: 'developer',
    description: 'General development tools useful for software engineering.',
    display_name: 'Developer',
    timeout: 300,
    bundled: true,
  },
  {
    type: 'platform',
    name: 'todo',
    description: 'A list of steps that the agent keeps up to date during longer tasks.',
    display_name: 'Todo',
    bundled: true,
  },
  {
    type: 'platform',
    name: 'summon',
    description: 'Hands parts of a task to sub-agents that work side by side.',
    display_name: 'Summon',
    bundled: true,
  },
  {
    type: 'platform',
    name: 'apps',
    description: 'Create and change small apps that run in windows of their own.',
    display_name: 'Apps',
    bundled: true,
  },
];

export function openConfigStore(
  root: string,
  keychain = chosenKeychain(root),
): WritableConfigStore {
  const configPath = join(root, 'config', 'config.yaml');
  const promptPath = (name: string) => join(root, 'config', 'prompts', name);
  const entriesOfConfig = entriesReader(configPath);
  const secrets = openSecretStore(root, keychain);
  // An empty variable counts as none, so hasSecret does not promise a blank key.
  const environmentSecret = (key: string) => withoutOwnSecrets(process.env)[key] || undefined;

  async function readConfig(): Promise<JsonObject> {
    const text = await readTextFile(configPath);
    if (text !== undefined) return entriesOfConfig(text);
    // The file may have appeared since the reading; undefined then leaves it as it is.
    await changeFile(configPath, 0o600, (now) => (now === undefined ? FRESH_CONFIG : undefined));
    // Read again, because the text may come from another process and not be the fresh one.
    return entriesOfConfig((await readTextFile(configPath)) ?? '');
  }

  function changeConfig(change: (config: Document) => void): Promise<void> {
    return changeFile(configPath, 0o600, (text) => {
      // parse throws on a faulty text before anything is written, so a change leaves a broken file
      // as it is.
      const config = parse(text ?? FRESH_CONFIG, configPath);
      change(config);
      return write(config);
    });
  }

  function isSound(text: string): boolean {
    try {
      entriesOfConfig(text);
      return true;
    } catch {
      return false;
    }
  }

  async function setAsideFaulty(): Promise<string | undefined> {
    const found = await readTextFile(configPath);
    // This look spares a sound file the change below; the same check in the callback decides.
    if (found === undefined || isSound(found)) return undefined;
    let kept: string | undefined;
    await changeFile(configPath, 0o600, (text) => {
      // Another process may have been faster.
      if (text === undefined || isSound(text)) return undefined;
      kept = `${configPath}.damaged-${Date.now()}`;
      // Copied before the sound entries replace the file. With COPYFILE_EXCL an existing copy of
      // that name makes this throw, and the callback then answers no new text.
      copyFileSync(configPath, kept, constants.COPYFILE_EXCL);
      // The fresh text goes first, as the last of equal keys wins: a readable NIMBREL_MODE: auto
      // beats approve, and approve fills in when the mode was lost.
      return soundEntries(FRESH_CONFIG, text);
    });
    return kept;
  }

  async function extensions(): Promise<ConfiguredExtension[]> {
    return extensionsOf((await readConfig())['extensions']);
  }

  return {
    extensions,
    setAsideFaulty,
    read: async (key) => (await readConfig())[key],
    readAll: readConfig,
    change: (values) => changeConfig((config) => assign(config, values)),
    // The environment is asked when the store finds no such secret; an error, as from a locked
    // keychain, goes to the caller instead.
    secret: async (key) => (await secrets.read(key)) ?? environmentSecret(key),
    hasSecret: async (key) =>
      (await secrets.names()).includes(key) || environmentSecret(key) !== undefined,
    changeSecrets: secrets.change,
    storedSecrets: secrets.names,
    secretsPlace: secrets.place,
    takeOverSecrets: secrets.takeOver,
    customPrompt: (name) => readTextFile(promptPath(name)),
    // force lets the template's text be brought back even when no own text was stored.
    changePrompt: (name, text) =>
      text === undefined
        ? rm(promptPath(name), { force: true })
        : changeFile(promptPath(name), 0o600, () => text),
    // An extension named by the caller counts even when disabled, but it must be configured or
    // built in: others are not added.
    async enabledExtensions(named = []) {
      const keys = new Set(named.map(extensionKey));
      const enabled = (await extensions()).filter(
        (extension) => extension.enabled || keys.has(extensionKey(extension.record)),
      );
      return enabled.map(({ key, record }) => ({ key, record }));
    },
    saveExtension: (record, enabled) =>
      changeConfig((config) => {
        // Replaces the whole entry, unknown fields included, and also the null that marks a
        // removal.
        setExtension(config, extensionKey(record), { enabled, extension: record });
      }),
    async enableExtension(key, enabled) {
      // Set inside the callback, so that the answer fits the very text that is changed.
      let found = false;
      await changeConfig((config) => {
        const known = extensionsOf(entriesOf(config)['extensions']).find(
          (extension) => extension.key === key,
        );
        found = known !== undefined;
        if (!known) return;
        // A built-in extension may have no entry yet. The flag alone would then make an entry
        // without a record, which extensionsOf drops while its key hides the built-in one.
        if (config.hasIn(['extensions', key]))
          config.setIn(['extensions', key, 'enabled'], enabled);
        else setExtension(config, key, { enabled, extension: known.record });
      });
      return found;
    },
    removeExtension: (key) =>
      changeConfig((config) => {
        // An own extension would come back without a mark of its removal.
        const own = ownExtensions.some((record) => extensionKey(record) === key);
        if (own) setExtension(config, key, null);
        else if (isMap(config.get('extensions'))) config.deleteIn(['extensions', key]);
      }),
  };
}

function setExtension(config: Document, key: string, entry: JsonObject | null): void {
  // A missing extensions entry, or one that is no map, gives way to an empty map node, as setIn
  // cannot descend into a plain value.
  if (!isMap(config.get('extensions'))) config.set('extensions', config.createNode({}));
  config.setIn(['extensions', key], entry);
}

function extensionsOf(value: unknown): ConfiguredExtension[] {
  const entries = isObject(value) ? value : {};
  const stored = Object.entries(entries).flatMap(([key, entry]) => {
    const record = isObject(entry) ? entry['extension'] : undefined;
    if (!isObject(entry) || !isExtensionRecord(record)) return [];
    // Anything but a real true, such as the text 'true' or a missing flag, counts as disabled.
    return [{ key, enabled: entry['enabled'] === true, record }];
  });
  const own = ownExtensions.map((record) => ({ key: extensionKey(record), enabled: true, record }));
  return [...own.filter(({ key }) => !(key in entries)), ...stored];
}
