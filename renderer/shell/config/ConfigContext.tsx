/*
 * Holds the window's copy of the agent's configuration, providers and extensions, and hands it to
 * the views through a context together with the operations that change it. No operation edits the
 * copy by hand: a write goes to the agent, other windows are told, and the copy is read anew. Word
 * from another window leads to a new reading in the same way. At the first mount the
 * configuration, the providers and the extensions are loaded one after the other.
 */
import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import {
  addConfigExtension,
  type ConfiguredExtension,
  type ExtensionConfig,
  getConfiguredExtensions,
  removeConfigExtension,
  setConfigExtensionEnabled,
} from '../../agent/extensions/extensions.ts';
import { acpListProviderDetails, type ProviderDetails } from '../../agent/providers/providers.ts';
import { readAllConfig, readConfig, removeConfig, upsertConfig } from './config.ts';
import { normalizeExtensionKey } from './extensionNames.ts';
import { extensionsAtStart } from './extensionsAtStart.ts';
import { announceChange, followOtherWindows } from './otherWindows.ts';

interface ConfigContextValue {
  /** The agent's whole configuration, as last read. */
  config: Readonly<Record<string, unknown>>;
  /**
   * Empty until the first load has succeeded; a failed load leaves the list as it was.
   */
  providersList: readonly ProviderDetails[];
  extensionsList: readonly ConfiguredExtension[];
  extensionWarnings: readonly string[];
  /** Reads `config` again; another window may have changed it. */
  loadConfig: () => Promise<void>;
  /**
   * Rejects when the write fails, and also when the write succeeds but the reading after it fails.
   */
  upsert: (key: string, value: unknown, isSecret?: boolean) => Promise<void>;
  /** Null also when reading fails, unless `throwOnError` is set. */
  read: (key: string, isSecret?: boolean, options?: { throwOnError?: boolean }) => Promise<unknown>;
  remove: (key: string, isSecret: boolean) => Promise<void>;
  addExtension: (name: string, config: ExtensionConfig, enabled: boolean) => Promise<void>;
  /**
   * Takes the name, whereas `setExtensionEnabled` takes the key of the configuration.
   */
  removeExtension: (name: string) => Promise<void>;
  setExtensionEnabled: (configKey: string, enabled: boolean) => Promise<void>;
  /**
   * Does not reject when fetching fails but gives the last known list; `getExtensions` does
   * reject.
   */
  getProviders: (force?: boolean) => Promise<readonly ProviderDetails[]>;
  getExtensions: (force?: boolean) => Promise<readonly ConfiguredExtension[]>;
}

/**
 * Null marks a missing provider, which `useConfig` turns into an error and `useOptionalConfig`
 * passes on.
 */
const ConfigContext = createContext<ConfigContextValue | null>(null);

export function useConfig(): ConfigContextValue {
  const value = useContext(ConfigContext);
  if (!value) throw new Error('useConfig must be used within a ConfigProvider');
  return value;
}

/** Null outside a `ConfigProvider`, for views that also live there. */
export function useOptionalConfig(): ConfigContextValue | null {
  return useContext(ConfigContext);
}

/** A state whose latest value can be read between two drawings. */
function useLatestState<Value>(initial: Value) {
  const [value, setValue] = useState(initial);
  const latest = useRef(initial);
  const set = useCallback((next: Value) => {
    // The ref changes at once, the state with the next drawing. Code that awaits a load and then
    // reads `latest.current` therefore sees the new value, which a captured state variable would
    // not give it.
    latest.current = next;
    setValue(next);
  }, []);
  return [value, set, latest] as const;
}

/** The window's copy of the agent's configuration, read again after any window's change. */
export function ConfigProvider({ children }: { children: ReactNode }) {
  const [config, setConfig] = useState<Readonly<Record<string, unknown>>>({});
  const [providersList, setProviders, providers] = useLatestState<readonly ProviderDetails[]>([]);
  const [extensionsList, setExtensions, extensions] = useLatestState<
    readonly ConfiguredExtension[]
  >([]);
  const [extensionWarnings, setWarnings] = useState<readonly string[]>([]);

  // The dependencies are refs and setters that keep their identity, so the operations do too. The
  // effects below rely on that: a new object would make them subscribe again after each drawing.
  const operations = useMemo(() => {
    const reloadConfig = async () => setConfig(await readAllConfig());
    const reloadExtensions = async () => {
      const listed = await getConfiguredExtensions();
      setExtensions(listed.extensions);
      setWarnings(listed.warnings);
      return listed.extensions;
    };
    /** A change whose answer was lost may be stored all the same, so all is read anew in any case. */
    const afterChange = async (writing: Promise<unknown>, reload: () => Promise<unknown>) => {
      try {
        await writing;
      } catch (error) {
        // Not awaited, so the caller gets the first error without delay. A failure of this reading
        // is just logged and cannot take the place of that error.
        reload().catch((reason: unknown) => console.warn('Failed to read settings anew:', reason));
        throw error;
      }
      await reload();
    };
    // The promise passed in is of a write already under way; what follows runs once it has
    // settled.
    const storeConfig = (writing: Promise<unknown>) =>
      afterChange(writing, () => {
        // Part of the reload step, so other windows are told after a failed write too, as it may
        // have been stored. It comes before this window's own reading, which may fail.
        announceChange('agentConfig');
        return reloadConfig();
      });
    const storeExtensions = (writing: Promise<unknown>) =>
      afterChange(writing, async () => {
        announceChange('extensions');
        // Both are read, since a change to the extensions can also show in the whole
        // configuration.
        await reloadConfig();
        await reloadExtensions();
      });
    return {
      upsert: (key: string, value: unknown, isSecret = false) =>
        storeConfig(upsertConfig(key, value, isSecret)),
      read: async (key: string, isSecret = false, options: { throwOnError?: boolean } = {}) => {
        try {
          return await readConfig(key, isSecret);
        } catch (error) {
          // Without the option a failed reading looks the same as a key that is not set. Callers
          // that must tell them apart, say before they overwrite a value, need `throwOnError`.
          if (options.throwOnError) throw error;
          return null;
        }
      },
      remove: (key: string, isSecret: boolean) => storeConfig(removeConfig(key, isSecret)),
      // What reaches the agent is the extension and its switch; the separate name is not passed
      // on.
      addExtension: (_name: string, extension: ExtensionConfig, enabled: boolean) =>
        storeExtensions(addConfigExtension(extension, enabled)),
      removeExtension: (name: string) => {
        // Looks in the ref, as the operations are built once and would otherwise see the list of
        // the first drawing. A name that is not listed is turned into a key: "My Tool" becomes
        // "mytool".
        const listed = extensions.current.find((extension) => extension.name === name);
        return storeExtensions(
          removeConfigExtension(listed?.configKey ?? normalizeExtensionKey(name)),
        );
      },
      setExtensionEnabled: (configKey: string, enabled: boolean) =>
        storeExtensions(setConfigExtensionEnabled(configKey, enabled)),
      // An empty list counts as not loaded, so the agent is asked again even without `force`.
      getExtensions: async (force = false) =>
        force || extensions.current.length === 0 ? reloadExtensions() : extensions.current,
      getProviders: async (force = false) => {
        if (!force && providers.current.length > 0) return providers.current;
        try {
          setProviders(await acpListProviderDetails());
        } catch (error) {
          console.error('Failed to fetch providers:', error);
        }
        // Read from the ref after the attempt: the new list on success, the earlier one on
        // failure.
        return providers.current;
      },
      loadConfig: reloadConfig,
    };
  }, [extensions, providers, setExtensions, setProviders]);

  useEffect(() => followOtherWindows('agentConfig', operations.loadConfig), [operations]);
  useEffect(
    () => followOtherWindows('extensions', () => operations.getExtensions(true)),
    [operations],
  );

  // In development, strict mode runs effects twice on mount. The ref survives that, so the start
  // sequence runs once.
  const started = useRef(false);
  useEffect(() => {
    if (started.current) return;
    started.current = true;
    const load = async () => {
      // Each of the three steps handles its own failure, so that the next one still runs.
      await operations.loadConfig().catch((error: unknown) => {
        console.error('Failed to load configuration:', error);
      });
      await acpListProviderDetails().then(setProviders, (error: unknown) => {
        console.error('Failed to load providers:', error);
      });
      try {
        const listed = await extensionsAtStart();
        setExtensions(listed.extensions);
        setWarnings(listed.warnings);
      } catch (error) {
        console.error('Failed to load extensions:', error);
      }
    };
    void load();
  }, [operations, setExtensions, setProviders]);

  // Keeps the same object while nothing in it has changed; a new one at each drawing would redraw
  // all views that use the context.
  const value = useMemo(
    () => ({ config, providersList, extensionsList, extensionWarnings, ...operations }),
    [config, providersList, extensionsList, extensionWarnings, operations],
  );
  return <ConfigContext value={value}>{children}</ConfigContext>;
}
