/*
 * Turns the stored choice, a theme id or 'system', into the theme that is drawn, and converts it
 * to and from a ThemeChange. At start, showStoredTheme reads the settings through the bridge,
 * resolves them and puts the class, the tokens and the data attribute on the root element. The
 * system's scheme is looked up at the moment of the call, so a later change of it shows after
 * another resolve and apply.
 */
import type { ThemeChange } from '../../../shared/bridge.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { applyThemeTokens, isThemeId, type ThemeId, themeTokens } from './themeTokens.ts';

export type ThemePreference = ThemeId | 'system';

export const darkSchemeQuery = '(prefers-color-scheme: dark)';

export function getSystemTheme(): 'light' | 'dark' {
  return matchMedia(darkSchemeQuery).matches ? 'dark' : 'light';
}

export function resolveTheme(preference: ThemePreference): ThemeId {
  return preference === 'system' ? getSystemTheme() : preference;
}

function applyThemeClass(variant: 'light' | 'dark'): void {
  const { classList, style } = document.documentElement;
  classList.remove(variant === 'dark' ? 'light' : 'dark');
  classList.add(variant);
  style.colorScheme = variant;
}

export function applyTheme(id: ThemeId): void {
  // The class follows the variant, not the id: 'aura' gets the class 'dark' while data-theme says
  // 'aura'.
  applyThemeClass(themeTokens[id].variant);
  applyThemeTokens(id);
  document.documentElement.dataset['theme'] = id;
}

export async function readThemePreference(): Promise<ThemePreference> {
  const [useSystemTheme, theme] = await Promise.all([
    desktopBridge.getSetting('useSystemTheme'),
    desktopBridge.getSetting('theme'),
  ]);
  // The system flag wins over a stored theme, which may still be there.
  if (useSystemTheme) return 'system';
  return isThemeId(theme) ? theme : 'dark';
}

let startPreference: ThemePreference | undefined;

/** The choice that the window was first drawn in; unknown where it could not be read before. */
export const themePreferenceAtStart = () => startPreference;

/** Called before the window draws anything, which it would otherwise have to draw anew. */
export async function showStoredTheme(): Promise<void> {
  try {
    // Stays undefined when the read rejects, and nothing is applied then.
    startPreference = await readThemePreference();
    applyTheme(resolveTheme(startPreference));
  } catch (error) {
    console.warn('[ThemeContext] Failed to load theme settings:', error);
  }
}

/** The chosen theme stays stored while the system's is followed. */
export async function saveThemePreference(preference: ThemePreference): Promise<void> {
  try {
    await desktopBridge.setSetting('useSystemTheme', preference === 'system');
    if (preference !== 'system') await desktopBridge.setSetting('theme', preference);
  } catch (error) {
    console.warn('[ThemeContext] Failed to save theme settings:', error);
  }
}

export function themeChangeOf(preference: ThemePreference): ThemeChange {
  const theme = resolveTheme(preference);
  // With 'system' on a dark desktop this is mode 'dark', useSystemTheme true, theme 'dark';
  // preferenceOf turns it back into 'system'.
  return { mode: themeTokens[theme].variant, useSystemTheme: preference === 'system', theme };
}

export function preferenceOf(change: ThemeChange): ThemePreference {
  if (change.useSystemTheme) return 'system';
  return isThemeId(change.theme) ? change.theme : 'dark';
}
