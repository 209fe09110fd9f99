import { type AppSettings, appSettingsDefaults } from '../shared/settings.ts';
import { bridge } from './screen.tsx';

/** Lets the played core keep settings; the answer is what it holds at any time. */
export function storeSettings(
  initial: Partial<AppSettings>,
  isRead: Promise<void> = Promise.resolve(),
): AppSettings {
  const settings = { ...appSettingsDefaults, ...initial };
  bridge.getSetting = (key) => isRead.then(() => settings[key]);
  bridge.setSetting = async (key, value) => void Object.assign(settings, { [key]: value });
  return settings;
}
