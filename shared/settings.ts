/** Accelerator texts; an empty text or null switches the entry off. */
export interface KeyboardShortcuts {
  focusWindow: string | null;
  quickLauncher: string | null;
  newChat: string | null;
  newChatWindow: string | null;
  openDirectory: string | null;
  settings: string | null;
  find: string | null;
  findNext: string | null;
  findPrevious: string | null;
  alwaysOnTop: string | null;
  toggleNavigation: string | null;
}

/** An agent server that was started elsewhere and is used instead of one for each window. */
export interface ExternalBackendSetting {
  enabled: boolean;
  url: string;
  secret: string;
  /**
   * Both of these may be absent or explicitly undefined, so test the value, not whether the key
   * exists.
   */
  certFingerprint?: string | undefined;
  workingDir?: string | undefined;
}

/**
 * Provider and model belong together: a model name alone does not say where to ask for it.
 */
export interface RecentModel {
  provider: string;
  model: string;
}

/** The desktop settings of `settings.json`, as every reader gets them. */
export interface AppSettings {
  showMenuBarIcon: boolean;
  disableAutoDownload: boolean;
  showDockIcon: boolean;
  enableWakelock: boolean;
  enableNotifications: boolean;
  spellcheckEnabled: boolean;
  keyboardShortcuts: KeyboardShortcuts;
  externalNimbreld: ExternalBackendSetting;
  theme: string;
  useSystemTheme: boolean;
  language: string;
  responseStyle: string;
  showPricing: boolean;
  seenAnnouncementIds: string[];
  recentModels: RecentModel[];
  showThinking: string;
  /** The one shortcut of older versions; replaced by `keyboardShortcuts` at the next start. */
  globalShortcut?: string | null;
}

/**
 * Four of the defaults share the letter G and differ only in their modifiers, so a changed default
 * has to be compared with the others. CommandOrControl is Electron's name for Command on macOS and
 * Control elsewhere.
 */
export const defaultKeyboardShortcuts: Readonly<KeyboardShortcuts> = {
  focusWindow: 'CommandOrControl+Alt+G',
  quickLauncher: 'CommandOrControl+Alt+Shift+G',
  newChat: 'CommandOrControl+T',
  newChatWindow: 'CommandOrControl+N',
  openDirectory: 'CommandOrControl+O',
  settings: 'CommandOrControl+,',
  find: 'CommandOrControl+F',
  findNext: 'CommandOrControl+G',
  findPrevious: 'CommandOrControl+Shift+G',
  alwaysOnTop: 'CommandOrControl+Shift+T',
  toggleNavigation: 'CommandOrControl+/',
};

/**
 * Readonly covers only the top level. The arrays, `externalNimbreld` and `keyboardShortcuts` are
 * shared objects, the last being `defaultKeyboardShortcuts` itself, so copy them before changing
 * anything inside. `globalShortcut` has no default and stays absent.
 */
export const appSettingsDefaults: Readonly<AppSettings> = {
  showMenuBarIcon: true,
  disableAutoDownload: false,
  showDockIcon: true,
  enableWakelock: false,
  enableNotifications: true,
  spellcheckEnabled: true,
  keyboardShortcuts: defaultKeyboardShortcuts,
  externalNimbreld: { enabled: false, url: '', secret: '' },
  theme: 'dark',
  useSystemTheme: false,
  language: 'system',
  responseStyle: 'concise',
  showPricing: true,
  seenAnnouncementIds: [],
  recentModels: [],
  showThinking: 'collapsed',
};

/**
 * `satisfies` rejects a name that is no key of AppSettings, while `as const` keeps the exact names
 * for the type below. A forgotten name raises no error, so a new setting must be added here by
 * hand.
 */
export const settableSettingKeys = [
  'showMenuBarIcon',
  'showDockIcon',
  'enableWakelock',
  'enableNotifications',
  'spellcheckEnabled',
  'externalNimbreld',
  'globalShortcut',
  'keyboardShortcuts',
  'theme',
  'useSystemTheme',
  'language',
  'responseStyle',
  'showPricing',
  'seenAnnouncementIds',
  'disableAutoDownload',
  'recentModels',
  'showThinking',
] as const satisfies readonly (keyof AppSettings)[];

/**
 * Derived from the list, so a check against the list at run time and this type accept the same
 * names.
 */
export type SettableSettingKey = (typeof settableSettingKeys)[number];

/**
 * 'system' is no language tag but the default choice above. AppSettings types `language` as a
 * plain string, so the compiler does not hold a stored value to this list.
 */
export const supportedLanguages = [
  'system',
  'en',
  'es',
  'fr',
  'de',
  'it',
  'pt',
  'nl',
  'id',
  'ms',
  'vi',
  'hi',
  'ja',
  'ko',
  'ru',
  'tr',
  'zh-CN',
  'zh-TW',
] as const;
