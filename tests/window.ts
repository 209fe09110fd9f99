import { vi } from 'vitest';
import type { DesktopBridge } from '../shared/bridge.ts';
import type { RendererConfig } from '../shared/rendererConfig.ts';

/**
 * What the page's modules find in a window, for tests in Node. Import this file before them; then
 * put the bridge operations a test needs into `bridge`.
 */
export const bridge: { -readonly [Name in keyof DesktopBridge]?: DesktopBridge[Name] } = {
  getVersion: () => '1.0.0',
  noteChangedText: () => {},
};
export const config: RendererConfig = {};

const stored = new Map<string, string>();
const localStorage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, String(value)),
  removeItem: (key: string) => void stored.delete(key),
  clear: () => stored.clear(),
};
const appConfig = {
  get: (key: keyof RendererConfig) => config[key],
  getAll: () => ({ ...config }),
};

vi.stubGlobal('localStorage', localStorage);
vi.stubGlobal(
  'window',
  Object.assign(new EventTarget(), { navigator, localStorage, appConfig, desktopBridge: bridge }),
);
