/*
 * Defines the tabs of the settings: their order, labels, icons and the components that make up
 * each page. `allTabs` is the table to edit; `settingsTabs` is what is left of it after dropping
 * tabs without sections, and `findSettingsTab` searches that same list, so a dropped tab can't be
 * reached by a link either.
 */
import {
  AppWindow,
  Bot,
  Box,
  Cpu,
  HardDrive,
  Keyboard,
  KeyRound,
  type LucideIcon,
  MessageSquare,
  TextQuote,
} from 'lucide-react';
import type { ComponentType } from 'react';
import type { SetView } from '../agent/views.ts';
import { LocalInferenceSettings } from '../models/local/LocalInferenceSettings.tsx';
import { defineMessages, type MessageDescriptor } from '../shell/i18n.ts';
import { AgentSettingsSection } from './agent/AgentSettingsSection.tsx';
import { ExternalBackendSection } from './agent/ExternalBackendSection.tsx';
import { AppSettingsSection } from './app/AppSettingsSection.tsx';
import { ConfigurationEditor } from './app/ConfigurationEditor.tsx';
import { AuthSettingsSection } from './auth/AuthSettingsSection.tsx';
import { ChatSettingsSection } from './chat/ChatSettingsSection.tsx';
import { KeyboardShortcutsSection } from './keyboard/KeyboardShortcutsSection.tsx';
import { ModelsSection } from './models/ModelsSection.tsx';
import { PromptsSettingsSection } from './prompts/PromptsSettingsSection.tsx';
import { StorageSettingsSection } from './storage/StorageSettingsSection.tsx';

const labels = defineMessages({
  models: { id: 'settingsView.tabModels', defaultMessage: 'Models' },
  localInference: { id: 'settingsView.tabLocalInference', defaultMessage: 'Local Inference' },
  chat: { id: 'settingsView.tabChat', defaultMessage: 'Chat' },
  agent: { id: 'settingsView.tabExternalBackend', defaultMessage: 'Agent' },
  prompts: { id: 'settingsView.tabPrompts', defaultMessage: 'Prompts' },
  keyboard: { id: 'settingsView.tabKeyboard', defaultMessage: 'Keyboard' },
  auth: { id: 'settingsView.tabAuth', defaultMessage: 'Auth' },
  app: { id: 'settingsView.tabApp', defaultMessage: 'App' },
});

/**
 * One entry of the table; `sections` are components that all take `setView`, so a page can be put
 * together without knowing which of them needs it.
 */
interface SettingsTab {
  value: string;
  /**
   * Either a message to be formatted or finished text, so a reader of this field has to handle
   * both; the storage tab has finished text.
   */
  label: MessageDescriptor | string;
  icon: LucideIcon;
  /** The names besides `value` by which a link asks for this tab. */
  aliases?: readonly string[];
  /** Shown only with an agent that can do this. */
  feature?: 'localInference';
  /** The page from top to bottom: a column of cards, 12 apart. */
  sections: readonly ComponentType<{ setView: SetView }>[];
}

/**
 * `value` need not match the label: the tab labelled Agent has the value 'sharing' and answers to
 * 'agent' as an alias.
 */
const allTabs: readonly SettingsTab[] = [
  {
    value: 'models',
    label: labels.models,
    icon: Box,
    sections: [ModelsSection],
  },
  {
    value: 'local-inference',
    label: labels.localInference,
    icon: Cpu,
    feature: 'localInference',
    sections: [LocalInferenceSettings],
  },
  {
    value: 'chat',
    label: labels.chat,
    icon: MessageSquare,
    aliases: ['modes', 'styles', 'tools'],
    sections: [ChatSettingsSection],
  },
  {
    value: 'sharing',
    label: labels.agent,
    icon: Bot,
    aliases: ['agent'],
    sections: [AgentSettingsSection, ExternalBackendSection],
  },
  {
    value: 'prompts',
    label: labels.prompts,
    icon: TextQuote,
    sections: [PromptsSettingsSection],
  },
  {
    value: 'keyboard',
    label: labels.keyboard,
    icon: Keyboard,
    sections: [KeyboardShortcutsSection],
  },
  {
    value: 'auth',
    label: labels.auth,
    icon: KeyRound,
    sections: [AuthSettingsSection],
  },
  {
    value: 'app',
    label: labels.app,
    icon: AppWindow,
    aliases: ['update'],
    sections: [ConfigurationEditor, AppSettingsSection],
  },
  {
    value: 'storage',
    label: '存储空间管理',
    icon: HardDrive,
    sections: [StorageSettingsSection],
  },
];

/**
 * `feature` is not looked at here, so 'local-inference' is in the list whatever the agent can do;
 * whoever shows the tabs has to check it.
 */
export const settingsTabs = allTabs.filter(({ sections }) => sections.length > 0);

/**
 * Takes a value of any type, since strict comparison with strings makes undefined or a number find
 * nothing. 'tools' finds the chat tab by its alias, while 'Tools' finds none. The first match
 * wins, so a name used by two tabs would lead to the upper one.
 */
export function findSettingsTab(section: unknown): SettingsTab | undefined {
  return settingsTabs.find(({ value, aliases = [] }) =>
    [value, ...aliases].some((name) => name === section),
  );
}
